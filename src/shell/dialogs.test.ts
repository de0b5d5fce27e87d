import { expect, test } from 'vitest';
import { createDialogs, pickFileOrFolder } from './dialogs';
import { fakeShell } from './fake';
import type { Done, Run } from './run';

const value = 'Mum’s "$(rm -rf .)" `folder`';

/** Records what is run, and answers with the given ends in turn. */
function recorded(...ends: Partial<Done>[]) {
  const calls: Parameters<Run>[] = [];
  const run: Run = (...call) => {
    calls.push(call);
    return Promise.resolve({ code: 0, output: '', complaint: '', ...ends.shift() });
  };
  return { run, calls };
}

test.each(['linux', 'darwin', 'win32'] as const)(
  'on %s what a dialog shows stands beside its script, never in it',
  async (platform) => {
    const { run, calls } = recorded({}, {}, {});
    const { pickFolder, pickSavePath, alert } = createDialogs(platform, run);
    await pickFolder(value);
    await pickSavePath({ defaultPath: `/home/ana/${value}.pdf`, filter: { name: 'PDF', ext: 'pdf' } });
    await alert(value, value);
    expect(calls.length).toBe(3);
    for (const [program, args, env] of calls) {
      const script = program === 'osascript' ? args.slice(0, args.lastIndexOf('-e') + 2) : args;
      const beside = [
        ...args.slice(program === 'osascript' ? script.length : 0),
        ...Object.values(env ?? {}),
      ];
      expect(beside.join('\n')).toContain(value);
      if (program !== 'zenity') expect(script.join('\n')).not.toContain('rm -rf');
    }
  },
);

test('a Linux without a character set still shows a dialog’s every sign, and one with its own keeps it', async () => {
  for (const [env, signs] of [
    [{ LANG: 'C' }, 'C.UTF-8'],
    [{ LANG: 'de_DE.utf8' }, undefined],
  ] as const) {
    const { run, calls } = recorded();
    await createDialogs('linux', run, undefined, env).alert('Kinhaven can’t start');
    expect(calls[0]![2]?.['LC_ALL']).toBe(signs);
  }
});

test('closing a dialog is an answer, a dialog that can’t be shown an error in words', async () => {
  const theme = 'Gtk-WARNING **: Theme parsing error: gtk.css:68:35: The style property is deprecated';
  const closed = [
    ['linux', { code: 1, complaint: theme }],
    ['darwin', { code: 1, complaint: 'execution error: User canceled. (-128)' }],
    ['win32', { output: '' }],
  ] as const;
  for (const [platform, end] of closed)
    expect(await createDialogs(platform, recorded(end).run).pickFolder()).toBe(null);
  const message = recorded({ code: 1, complaint: theme });
  await createDialogs('linux', message.run).alert('Kinhaven can’t start');
  expect(message.calls.length).toBe(1);

  const failed = [
    ['linux', 'Gtk-WARNING **: cannot open display: :9', 'no screen to show on'],
    ['win32', 'Fehler beim Laden der Assembly.', 'Fehler beim Laden'],
  ] as const;
  for (const [platform, complaint, words] of failed)
    await expect(createDialogs(platform, recorded({ code: 1, complaint }).run).pickFolder()).rejects.toThrow(
      words,
    );
  expect(await createDialogs('win32', recorded({ output: 'D:\\\r\n' }).run).pickFolder()).toBe('D:\\');

  const missing = createDialogs('linux', () => Promise.reject(new Error('ENOENT')));
  await expect(missing.pickFolder()).rejects.toThrow('Install the program “zenity”');
  await missing.alert('Nobody can read this.');
});

test('a name typed without its ending gets it, and the dialog asks again before a file is replaced', async () => {
  const { run, calls } = recorded({ output: '/d/July\n' }, { output: '/d/June\n' }, { code: 1 });
  const { pickSavePath } = createDialogs('linux', run, (path) => path === '/d/June.pdf');
  const pick = () => pickSavePath({ defaultPath: '/d/x.pdf', filter: { name: 'PDF', ext: 'pdf' } });
  expect([await pick(), await pick()]).toEqual(['/d/July.pdf', null]);
  expect(calls[2]![1]).toContain('--filename=/d/June.pdf');
});

test('a parent who may choose a file or a folder says first which', async () => {
  const answers = [0, 0, 1, 2];
  const files = [['/d/export.zip'], []];
  const shell = fakeShell({
    ask: async () => answers.shift()!,
    pickFiles: async () => files.shift()!,
    pickFolder: async () => '/d/photos',
  });
  const pick = () => pickFileOrFolder(shell, { message: 'What?', files: 'A ZIP', accept: ['.zip'] });
  expect([await pick(), await pick(), await pick(), await pick()]).toEqual([
    '/d/export.zip',
    null,
    '/d/photos',
    null,
  ]);
  expect(shell.calls).toContainEqual(['pickFiles', { accept: ['.zip'] }]);
});
