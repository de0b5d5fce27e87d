import { expect, test } from 'vitest';
import { createOpeners, type Start } from './openers';

test('files and folders go to the system’s own program, and a failure is told in words', async () => {
  const started: Start[] = [];
  const on = (platform: NodeJS.Platform, code: number | null = 0) =>
    createOpeners(
      platform,
      () => Promise.reject(new Error('There is no bus.')),
      (start) => {
        started.push(start);
        return Promise.resolve(code);
      },
      (path) => !path.includes('gone'),
    );
  const path = 'C:\\Photos\\Mia & $(Max).jpg';
  expect([
    await on('win32').openPath(path),
    await on('linux', 3).openPath('/a.xyz'),
    await on('darwin').openPath('/gone'),
  ]).toEqual([
    '',
    'This computer has no program that opens it.',
    'It is no longer there. It may have been moved or deleted.',
  ]);
  // Explorer answers 1 whatever happens.
  await on('win32', 1).showInFolder(path);
  await on('darwin').showInFolder('/a b.png');
  await expect(on('win32').showInFolder('C:\\gone')).rejects.toThrow('no longer there');
  expect(started.map(({ program, args, env }) => [program, args.at(-1), env?.KINHAVEN_PATH])).toEqual([
    ['powershell.exe', expect.not.stringContaining('Mia'), path],
    ['xdg-open', '/a.xyz', undefined],
    ['explorer.exe', `/select,"${path}"`, undefined],
    ['open', '/a b.png', undefined],
  ]);
});
