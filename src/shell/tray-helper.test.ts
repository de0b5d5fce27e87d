import { expect, test } from 'vitest';
import { createTrayHelper } from './tray-helper';

test.each(['darwin', 'win32'] as const)('on %s the tray tells what a person does', async (platform) => {
  const done: string[] = [];
  let say = (_line: string): void => undefined;
  const start = (withoutIcon: boolean) =>
    createTrayHelper(
      {
        icon: '/assets/tray.ico',
        tooltip: 'Kinhaven',
        menu: [
          { label: 'Open', run: () => done.push('open') },
          'separator',
          { label: 'Quit', run: () => done.push('quit') },
        ],
        onDoubleClick: () => done.push('double'),
      },
      platform,
      () => done.push('ending'),
      (_command, env, heard) => {
        expect(env.KINHAVEN_MENU).toBe('Open\n\nQuit');
        say = heard;
        queueMicrotask(() => heard(withoutIcon ? 'gone' : 'ready'));
        return (line) => done.push(line);
      },
    );
  const tray = await start(false);
  for (const line of ['0', '1', '2', '9', 'open', 'ending', '']) say(line);
  tray.balloon('Kinhaven is still running', 'Right-click "it".');
  expect(done).toEqual([
    'open',
    'quit',
    'double',
    'ending',
    '{"title":"Kinhaven is still running","body":"Right-click \\"it\\"."}',
  ]);
  await expect(start(true)).rejects.toThrow('could not be shown');
});
