// For benchmarks: an inbox after some years, in the form of the app's first versions. Its mail is as long as that of schools,
// clubs and shops, and all but the newest fifty was filed or done.

import type { InboxItem } from '../src/shared/document';

const HOUR = 3_600_000;
export const WAITING = 50;
/** Kilobytes of layout: most are short, and a few are shops'. */
const SIZES = [5, 8, 12, 18, 24, 30, 38, 50, 75, 100];

export function usualMail(count: number): InboxItem[] {
  return Array.from({ length: count }, (_, i) => ({
    id: `m${i}`,
    relayId: `r${i}`,
    kind: 'email',
    from: `sender-${i % 40}@school.example`,
    subject: `News of week ${i}`,
    date: new Date(Date.now() - i * HOUR).toISOString(),
    text: `Dear families, here is what happens in week ${i}. ${'Please bring a hat and a bottle of water. '.repeat(40)}`,
    html: layoutOf(i),
    attachments: [{ id: 'a', name: 'Notice.pdf', type: 'application/pdf', size: 1000 }],
    attText: `\n\n[Attachment: Notice.pdf]\n${'The office is open from Monday to Friday. '.repeat(i % 60)}`,
    proposals: [
      { date: '2031-02-03', title: 'Sports day' },
      { date: '2031-02-04', time: '18:00', title: 'Parents’ evening' },
    ],
    _propsV: 11,
    _attTried: 1,
    read: i % 2 > 0,
    suggestion: { empty: true },
    status: i < WAITING ? null : i % 2 ? 'filed' : 'actioned',
  }));
}

function layoutOf(i: number): string {
  const row = `<tr><td style="padding:8px 16px;font-family:Verdana,sans-serif;color:#334455"><p>Dear families, here is what happens in week ${i}.</p></td></tr>`;
  const rows = row.repeat(Math.ceil((SIZES[i % SIZES.length]! * 1024) / row.length));
  return `<html><body><table width="600">${rows}</table></body></html>`;
}
