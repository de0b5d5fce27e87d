// Checks the types of every side of the project, each with only its own globals.
import { spawn } from 'node:child_process';

const sides = ['src/shared', 'src/shell', 'src/shell/page', 'src/host', 'src/renderer', '.'];
const codes = await Promise.all(
  sides.map(
    (side) =>
      new Promise((done) =>
        spawn(process.execPath, ['node_modules/typescript/bin/tsc', '-p', side], { stdio: 'inherit' }).on(
          'exit',
          done,
        ),
      ),
  ),
);
process.exit(codes.some((code) => code !== 0) ? 1 : 0);
