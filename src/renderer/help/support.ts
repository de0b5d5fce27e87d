// A letter to the developers, begun in the computer's own mail program. Nothing about the family goes with it.

import { byHand } from '../sharing/door';

const SUBJECT = 'Kinhaven — help / feedback';

export async function emailSupport(): Promise<void> {
  const { ver, plat } = await _supportDiag();
  const lines = [
    'Hi Kinhaven team,',
    '',
    '(Tell us what you were doing and what happened — the more detail the better.)',
    '',
    '',
    Array.from({ length: 16 }, () => '—').join(' '),
    'The lines below just help us help you. They contain NO personal or family data.',
    'App: Kinhaven desktop',
    `Version: ${ver}`,
    `Platform: ${plat}`,
  ];
  const [subject, body] = [SUBJECT, lines.map((line) => `${line}\n`).join('')].map(encodeURIComponent);
  const letter = `mailto:${kinhavenSettings.supportAddress}?subject=${subject}&body=${body}`;
  try {
    await kinhaven.system.openUrl(byHand(letter));
  } catch {
    window.location.href = letter;
  }
}

/** What the host says, else what was known when the page started. */
export async function _supportDiag(): Promise<{ ver: string; plat: string }> {
  const info = await kinhaven.system.info().catch(() => null);
  return {
    ver: info?.appVersion || kinhaven.version || '0.1.0',
    plat: info?.platform || kinhaven.platform || navigator.platform || 'unknown',
  };
}
