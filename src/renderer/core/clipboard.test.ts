// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { _copyText } from './clipboard';
import { fakeBridge } from './fake-bridge';

test.each<[string, { ok: true } | { ok: false; error: string } | Error, boolean, boolean, string]>([
  ['', { ok: true }, true, false, ''],
  ['E2S6', { ok: true }, false, true, 'Copied ✓'],
  ['E2S6', { ok: false, error: 'busy' }, true, true, 'Copied ✓'],
  [
    'E2S6',
    new Error('gone'),
    false,
    false,
    'Couldn’t copy automatically — select the text and copy it manually',
  ],
])('%j with the host answering %j', async (text, host, pageCopies, copied, says) => {
  document.body.innerHTML = '<p id="toast"></p>';
  fakeBridge({
    'clipboard:write': () => {
      if (host instanceof Error) throw host;
      return host;
    },
  });
  const writeText = pageCopies ? () => Promise.resolve() : () => Promise.reject(new Error('refused'));
  vi.stubGlobal('navigator', { clipboard: { writeText } });
  expect([await _copyText(text, 'Copied ✓'), document.body.textContent]).toEqual([copied, says]);
});
