import { expect, test } from 'vitest';
import { findBrowser } from './find';

test.each([
  ['linux', { PATH: '/a:/b' }, '/b/google-chrome', '/a/chromium'],
  [
    'darwin',
    { HOME: '/Users/ana' },
    '/Users/ana/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    '/Applications/Chromium.app/Contents/MacOS/Chromium',
  ],
  [
    'win32',
    { ProgramFiles: 'C:\\P', LocalAppData: 'C:\\L' },
    'C:\\L\\Google\\Chrome\\Application\\chrome.exe',
    'C:\\P\\Chromium\\Application\\chrome.exe',
  ],
] as const)('on %s the first kind of browser wins, wherever it lies', (platform, env, first, second) => {
  const among = (...installed: string[]) => findBrowser(platform, env, (path) => installed.includes(path));
  expect([among(second, first), among(second), among()]).toEqual([first, second, null]);
  expect(findBrowser(platform, { ...env, KINHAVEN_BROWSER: '/x' }, () => false)).toBe('/x');
});
