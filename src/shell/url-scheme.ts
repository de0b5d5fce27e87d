// Makes the app the one that opens its own links.

import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { reasonOf, run as runProgram, type Run } from './run';

export interface SchemeOptions {
  platform?: NodeJS.Platform;
  env?: Readonly<Record<string, string | undefined>>;
  home?: string;
  icon: string;
  run?: Run;
}

/** A link stands behind `command` as one more argument. */
export async function registerUrlScheme(
  scheme: string,
  command: string[],
  { platform = process.platform, env = process.env, home = homedir(), icon, run = runProgram }: SchemeOptions,
): Promise<void> {
  const must = async (program: string, ...args: string[]): Promise<void> => {
    const done = await run(program, args);
    if (done.code !== 0) throw new Error(reasonOf(done, `${program} failed.`));
  };

  if (platform === 'win32') {
    const key = `HKCU\\Software\\Classes\\${scheme}`;
    const line = [...command, '%1'].map((each) => `"${each}"`).join(' ');
    await must('reg', 'add', key, '/ve', '/d', 'URL:Kinhaven', '/f');
    await must('reg', 'add', key, '/v', 'URL Protocol', '/d', '', '/f');
    await must('reg', 'add', `${key}\\shell\\open\\command`, '/ve', '/d', line, '/f');
    return;
  }

  if (platform === 'darwin') {
    // Only an app bundle is given links; this one hands them on.
    const app = join(home, 'Library', 'Application Support', 'Kinhaven', 'Kinhaven Links.app');
    const opener = join(app, 'Contents', 'Resources', 'open-link');
    const text = `#!/bin/sh\nexec ${command.map(shellWord).join(' ')} "$1"\n`;
    if (existsSync(opener) && readFileSync(opener, 'utf8') === text) return;
    const lines = [
      'on open location link',
      'set opener to quoted form of POSIX path of (path to resource "open-link")',
      'do shell script opener & " " & quoted form of link & " >/dev/null 2>&1 &"',
      'end open location',
    ];
    const list = join(app, 'Contents', 'Info.plist');
    const types = JSON.stringify([{ CFBundleURLName: 'Kinhaven', CFBundleURLSchemes: [scheme] }]);
    await must('osacompile', '-o', app, ...lines.flatMap((line) => ['-e', line]));
    mkdirSync(join(app, 'Contents', 'Resources'), { recursive: true });
    writeFileSync(opener, text, { mode: 0o755 });
    await must('plutil', '-replace', 'CFBundleURLTypes', '-json', types, list);
    await must('plutil', '-replace', 'LSUIElement', '-bool', 'true', list);
    await must('codesign', '--force', '--sign', '-', app);
    await must(
      '/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister',
      '-f',
      app,
    );
    return;
  }

  const folder = join(env.XDG_DATA_HOME || join(home, '.local', 'share'), 'applications');
  const file = join(folder, `${scheme}.desktop`);
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Kinhaven',
    `Exec=${command.map(desktopWord).join(' ')} %u`,
    `Icon=${icon}`,
    'StartupWMClass=Kinhaven',
    `MimeType=x-scheme-handler/${scheme};`,
    'NoDisplay=true',
    '',
  ].join('\n');
  if (existsSync(file) && readFileSync(file, 'utf8') === entry) return;
  mkdirSync(folder, { recursive: true });
  writeFileSync(file, entry);
  await must('xdg-mime', 'default', `${scheme}.desktop`, `x-scheme-handler/${scheme}`);
}

const shellWord = (text: string): string => `'${text.replaceAll("'", `'\\''`)}'`;

/** Quoted for the command line, then once more for the file that it stands in. Some openers know no quotes. */
function desktopWord(text: string): string {
  if (/^[\w./-]+$/.test(text)) return text;
  const quoted = text.replaceAll('%', '%%').replace(/["`$\\]/g, '\\$&');
  return `"${quoted.replaceAll('\\', '\\\\')}"`;
}
