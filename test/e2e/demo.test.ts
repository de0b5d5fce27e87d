import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { root } from '../../tools/build.mjs';

test('the sample family opens on both parents’ computers and after its handover to the phones, and what happens in it shows', async () => {
  const shots = mkdtempSync(join(tmpdir(), 'kh-shots-'));
  onTestFinished(() => rmSync(shots, { recursive: true, force: true }));
  const look = async (...said: string[]) => {
    const child = spawn(process.execPath, ['tools/look.mjs', ...said], { cwd: root });
    const printed: string[] = [];
    for (const stream of [child.stdout, child.stderr])
      stream.setEncoding('utf8').on('data', (text: string) => printed.push(text));
    onTestFinished(() => void child.kill());
    const [code] = (await once(child, 'exit')) as [number | null];
    expect(code, printed.join('')).toBe(0);
  };
  await Promise.all([
    look(join(shots, 'hannah'), 'folder-f_later', 'timeline', 'photo:A heron', 'wait:A heron'),
    look(join(shots, 'ben'), '--second', 'folder-f_beach'),
    look(
      join(shots, 'handed-over'),
      '--handed-over',
      'settings',
      'click:#view-settings [data-view=data]',
      'wait:Bring in Snapchat',
      'wait:This import is',
    ),
  ]);
  for (const whose of ['hannah', 'ben', 'handed-over'])
    expect(readdirSync(join(shots, whose))).toEqual(['end-1200.png', 'end-900.png']);
});
