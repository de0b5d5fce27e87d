// Dialogs of the system itself: choosing a folder or a place to save, and a message when there is no window to show it.

import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { extname, posix, win32 } from 'node:path';
import type { Shell } from './index';
import { powerShell, reasonOf, run as runProgram, type Done, type Run } from './run';

type Dialogs = Pick<Shell, 'pickFolder' | 'pickSavePath' | 'alert'>;
type Command = [program: string, args: string[], env?: Record<string, string>];

export function createDialogs(
  platform: NodeJS.Platform = process.platform,
  runIt: Run = runProgram,
  exists: (path: string) => boolean = existsSync,
  env: Readonly<Record<string, string | undefined>> = process.env,
): Dialogs {
  const run: Run = (program, args, more, until) =>
    runIt(program, args, { ...signsOf(platform, env), ...more }, until);

  /** What the dialog answered; null when the person closed it. */
  async function answerOf(command: Command): Promise<string | null> {
    const done = await run(...command).catch(() => {
      throw new Error(
        platform === 'linux'
          ? 'This computer can’t show the dialog. Install the program “zenity” and try again.'
          : `This computer can’t show the dialog: it has no ${command[0]}.`,
      );
    });
    if (wasClosed(done, platform)) return null;
    if (done.code !== 0) throw new Error(troubleOf(done, platform));
    return done.output.replace(/\r?\n$/, '') || null;
  }

  const dialogs: Dialogs = {
    async pickFolder(message = 'Choose a folder', title = '') {
      const folder = await answerOf(folderDialog(platform, message, title));
      return folder && folder.replace(/(?<=[^/:])[/\\]$/, '');
    },

    async pickSavePath({ defaultPath, filter }) {
      const path = await answerOf(saveDialog(platform, defaultPath, filter));
      if (!path || extname(path).toLowerCase() === `.${filter.ext}`) return path;
      const named = `${path}.${filter.ext}`;
      // Only the dialog itself asks before a file is replaced, so it must see the full name.
      return exists(named) ? dialogs.pickSavePath({ defaultPath: named, filter }) : named;
    },

    async alert(message, detail = '', until) {
      for (const [program, args, more] of messageBoxes(platform, message, detail))
        if (
          await run(program, args, more, until).then(
            (done) => done.code === 0 || wasClosed(done, platform),
            () => until?.aborted,
          )
        )
          return;
    },
  };
  return dialogs;
}

/** The systems' dialogs take either files or folders, so a question comes first. */
export async function pickFileOrFolder(
  { ask, pickFiles, pickFolder }: Pick<Shell, 'ask' | 'pickFiles' | 'pickFolder'>,
  { message, files, accept }: Parameters<Shell['pickFileOrFolder']>[0],
): Promise<string | null> {
  const buttons = [files, 'A folder', 'Cancel'];
  const answer = await ask({ message, buttons, default: 0, cancel: 2 });
  if (answer === 0) return (await pickFiles({ accept }))[0] ?? null;
  return answer === 1 ? pickFolder(message) : null;
}

/** Without a character set the dialogs of Linux show every sign beyond the English ones as numbers. */
function signsOf(
  platform: NodeJS.Platform,
  { LC_ALL, LC_CTYPE, LANG }: Readonly<Record<string, string | undefined>>,
): Record<string, string> {
  const isSet = /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '');
  return platform === 'linux' && !isSet ? { LC_ALL: 'C.UTF-8' } : {};
}

/** Closing a dialog is an answer. On Windows it is an empty one, and on Linux the program may grumble about its theme. */
function wasClosed({ code, complaint }: Done, platform: NodeJS.Platform): boolean {
  if (platform === 'darwin') return code === 1 && complaint.includes('(-128)');
  return platform === 'linux' && code === 1 && !NO_SCREEN.test(complaint);
}

const NO_SCREEN = /(cannot|failed to) open display/i;

function troubleOf(done: Done, platform: NodeJS.Platform): string {
  if (platform !== 'linux') return reasonOf(done, 'The dialog could not be shown.');
  return NO_SCREEN.test(done.complaint)
    ? 'The dialog has no screen to show on. Open Kinhaven on the computer’s own desktop and try again.'
    : 'The dialog closed by itself. Try again.';
}

function folderDialog(platform: NodeJS.Platform, message: string, title: string): Command {
  const words = title ? `${title}\n${message}` : message;
  if (platform === 'darwin')
    return appleScript('POSIX path of (choose folder with prompt (item 1 of argv))', words);
  if (platform === 'win32')
    return windowsDialog(
      `$dialog = New-Object System.Windows.Forms.FolderBrowserDialog -Property @{ Description = $env:KINHAVEN_MESSAGE }
      if ($dialog.ShowDialog($owner) -eq 'OK') { [Console]::Write($dialog.SelectedPath) }`,
      { KINHAVEN_MESSAGE: words },
    );
  // Without a place it begins among the recently used ones, where there may be no folder to choose.
  return [
    'zenity',
    ['--file-selection', '--directory', `--title=${title || message}`, `--filename=${homedir()}/`],
  ];
}

function saveDialog(
  platform: NodeJS.Platform,
  defaultPath: string,
  { name, ext }: { name: string; ext: string },
): Command {
  if (platform === 'darwin')
    return appleScript(
      'POSIX path of (choose file name default name (item 1 of argv) default location (POSIX file (item 2 of argv)))',
      posix.basename(defaultPath),
      posix.dirname(defaultPath),
    );
  if (platform === 'win32')
    return windowsDialog(
      `$dialog = New-Object System.Windows.Forms.SaveFileDialog -Property @{
        FileName = $env:KINHAVEN_NAME; InitialDirectory = $env:KINHAVEN_FOLDER; Filter = $env:KINHAVEN_FILTER }
      if ($dialog.ShowDialog($owner) -eq 'OK') { [Console]::Write($dialog.FileName) }`,
      {
        KINHAVEN_NAME: win32.basename(defaultPath),
        KINHAVEN_FOLDER: win32.dirname(defaultPath),
        KINHAVEN_FILTER: `${name} (*.${ext})|*.${ext}`,
      },
    );
  return [
    'zenity',
    [
      '--file-selection',
      '--save',
      '--confirm-overwrite',
      '--title=Save as',
      `--filename=${defaultPath}`,
      `--file-filter=${name} | *.${ext}`,
    ],
  ];
}

/** One that isn't installed gives way to the next. */
function messageBoxes(platform: NodeJS.Platform, message: string, detail: string): Command[] {
  if (platform === 'darwin')
    return [appleScript('display alert (item 1 of argv) message (item 2 of argv)', message, detail)];
  if (platform === 'win32')
    return [
      windowsDialog(
        `[void][System.Windows.Forms.MessageBox]::Show($owner, $env:KINHAVEN_MESSAGE, 'Kinhaven', 'OK', 'Warning')`,
        { KINHAVEN_MESSAGE: `${message}\n\n${detail}`.trim() },
      ),
    ];
  const text = `${message}\n\n${detail}`.trim();
  return [
    ['zenity', ['--error', '--title=Kinhaven', '--no-markup', '--width=440', `--text=${text}`]],
    ['kdialog', ['--title', 'Kinhaven', '--error', text]],
    ['xmessage', ['-center', text]],
  ];
}

function appleScript(line: string, ...values: string[]): Command {
  const lines = ['on run argv', 'activate', line, 'end run'];
  return ['osascript', [...lines.flatMap((each) => ['-e', each]), ...values]];
}

/** The owner in front keeps the dialog from opening behind the app's window. */
function windowsDialog(script: string, env: Record<string, string>): Command {
  const before = `Add-Type -AssemblyName System.Windows.Forms
    [Console]::OutputEncoding = [Text.Encoding]::UTF8
    $owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }`;
  return [...powerShell(`${before}\n${script}`), env];
}
