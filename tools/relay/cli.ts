// Runs the local relay on its own until it is interrupted:
//
//   node -e "import('./tools/build.mjs').then(({ buildTool }) => buildTool('tools/relay/cli'))"
//   node dist/tools/relay/cli.js --help
import { parseArgs } from 'node:util';
import { watchPost } from './post-folder';
import { startRelay } from './server';

const { values } = parseArgs({
  options: {
    port: { type: 'string' },
    dir: { type: 'string' },
    mail: { type: 'string' },
    help: { type: 'boolean' },
  },
});

if (values.help) {
  console.log(`relay [--port 8787] [--dir <folder that keeps everything; without it nothing is kept>]
      [--mail <folder: mail files put into it reach the family, and what it sends lies in its folder "sent">]`);
} else {
  const relay = await startRelay({ port: Number(values.port ?? 8787), dir: values.dir });
  if (values.mail) watchPost(values.mail, () => relay);
  console.log(`The local relay listens on ${relay.url}. Start the app so that it trusts it:

  NODE_EXTRA_CA_CERTS='${relay.certificateFile}' \\
  KINHAVEN_BROWSER_FLAGS='--ignore-certificate-errors-spki-list=${relay.spki}' \\
  KINHAVEN_SETTINGS='{"defaultRelay":"${relay.url}","shareHost":"${relay.url}"}' npm start
`);
  for (const signal of ['SIGINT', 'SIGTERM'] as const)
    process.once(signal, () => void relay.close().then(() => process.exit(0)));
}
