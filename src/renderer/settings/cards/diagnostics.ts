import { counted, grouped } from '../../../shared/counts';
import { $, toast } from '../../core/basics';
import { _copyText } from '../../core/clipboard';
import { call } from '../../core/hooks';
import { html, render, type Html } from '../../core/markup';
import { isSecondPress } from '../../core/forms/second-press';
import { _sync } from '../../core/sync-state';
import { byHand } from '../../sharing/door';
import { entry, line, type Card } from '../card';
import { deviceLines } from '../devices';
import { reason, sayDone } from '../message';
import { _diagReportText, _diagSummaryText, type DiagInfo } from '../report';

const SEND = 'Send report to support';
const SENT_MS = 4000;

export const diagnostics: Card = {
  draw: () =>
    entry(
      '🩺',
      'Diagnostics',
      html`<div>
          <p id="diagMeta" data-live>Loading…</p>
          <div id="diagDevices" class="quiet small" data-live></div>
          <p id="diagPxBackfill" class="quiet small" data-live></p>
          <p id="diagOrigBackfill" class="quiet small" data-live></p>
        </div>
        <div class="boxed quiet small">
          <b>🔒 We can't see your content</b>
          <p>
            <b>What a report contains:</b> the app version and this computer's ids, which family devices last
            checked in, and technical error lines.
          </p>
          <p>
            <b>What it never contains:</b> no photos, no names, no notes, no health records — your archive is
            encrypted and we hold no key, so we couldn't read it, let alone send it.
          </p>
        </div>
        ${line(
          html`Something misbehaving? Send us the report — you'll see a preview count before it goes, and it
          needs no mail account on this machine.`,
          html`<button class="button small" id="diagSendBtn" data-do="diagSendReport" data-live>
              ${SEND}
            </button>
            <button class="button small" data-do="diagCopy">Copy</button>`,
        )}`,
    ),
  fill: _fillDiagCard,
  actions: {
    diagSendReport: (button) => diagSendReport(button as HTMLButtonElement),
    diagCopy,
  },
};

let _diagInfoCache: DiagInfo | null = null;
/** The lines of the card as the report has them. */
let _diagRosterText = '';

export async function _fillDiagCard(): Promise<void> {
  if (!$('diagMeta')) return;
  try {
    const info = (_diagInfoCache = await readInfo());
    render($('diagMeta'), metaLine(info));
    await fillDevices();
    fillBacklog();
  } catch (error) {
    render($('diagMeta'), html`Diagnostics unavailable: ${(error as Error).message}`);
  }
}

async function readInfo(): Promise<DiagInfo> {
  const answer = await kinhaven.relay.diagInfo();
  if (!answer.ok) throw new Error(answer.error);
  return answer;
}

function metaLine({ version, platform, osVersion, deviceId, errorCount }: DiagInfo): Html {
  const systems: Record<string, string> = {
    win32: `Windows (${osVersion})`,
    darwin: `macOS (darwin ${osVersion})`,
    linux: `Linux (${osVersion})`,
  };
  return html`<b>Kinhaven v${version}</b> · ${systems[platform] ?? platform} · this computer
    <code>${deviceId.slice(0, 8)}</code> ·
    ${
      errorCount
        ? html`<span class="warn">${counted(errorCount, 'error')} logged</span>`
        : 'no errors logged ✓'
    }`;
}

async function fillDevices(): Promise<void> {
  const answer = await kinhaven.relay.devices().catch(() => null);
  if (!answer?.ok) return;
  const lines = deviceLines(answer);
  if (!lines.length) return;
  render(
    $('diagDevices'),
    html`${lines.map(({ who, id, state }) => html`<p>${who} <code>${id}</code> — ${state}</p>`)}`,
  );
  _diagRosterText = lines.map(({ who, id, state }) => `${who} ${id} — ${state}`).join('\n');
}

function fillBacklog(): void {
  const backlog = call('cloudBacklog');
  if (!backlog) return;
  const { previews, originals } = backlog;
  const show = (id: string, remaining: number, words: string): void =>
    // Of a computer that isn't in its family any more the cloud gets nothing new, and may be gone.
    render($(id), html`${_sync.relay.paired && !_sync.relay.authLost && remaining >= 0 && words}`);
  show('diagPxBackfill', previews.remaining, `🖼 Cloud previews: ${previewWords(previews)}`);
  show('diagOrigBackfill', originals.remaining, `☁️ Cloud archive: ${originalWords(originals)}`);
}

type Backlog = NonNullable<ReturnType<typeof call<'cloudBacklog'>>>;

function previewWords({ remaining, unreadable }: Backlog['previews']): string {
  if (remaining)
    return `building in the background — ${counted(remaining, 'photo')} to go (keeps your whole archive crisp on the phone)`;
  return unreadable
    ? `${counted(unreadable, 'photo')} on this computer can’t be read, every other has one`
    : 'every photo has one ✓';
}

/** Whoever reads that all is safe may rely on it. */
function originalWords({ remaining, unreadable, keptHere }: Backlog['originals']): string {
  if (remaining)
    return `publishing in the background — ${counted(remaining, 'full-quality copy', 'full-quality copies')} to go`;
  if (unreadable)
    return `${counted(unreadable, 'photo or video', 'photos & videos')} on this computer can’t be read, so your cloud has no full-quality copy`;
  return keptHere
    ? `every photo & video you share is safely in your encrypted cloud ✓ — ${grouped(keptHere)} that you keep to yourself ${keptHere === 1 ? 'is' : 'are'} on this computer only`
    : 'every photo & video is safely in your encrypted cloud ✓';
}

export async function diagSendReport(button: HTMLButtonElement): Promise<void> {
  const label = `Send ${counted(_diagInfoCache?.errorCount ?? 0, 'error line')} + app info?`;
  if (!isSecondPress(button, { label })) return;
  button.disabled = true;
  button.textContent = 'Sending…';
  try {
    const info = await readInfo();
    const answer = await kinhaven.relay.supportReport(
      byHand({ summary: _diagSummaryText(info), log: _diagReportText(info, _diagRosterText) }),
    );
    if (!answer.ok) throw new Error(reason(answer.error, 'relay error'));
    toast('✓ Report sent — thank you');
    sayDone(button, 'Sent ✓', SEND, SENT_MS);
  } catch (error) {
    toast(`Couldn't send: ${(error as Error).message}`);
    button.textContent = SEND;
    button.disabled = false;
  }
}

export async function diagCopy(): Promise<void> {
  try {
    const info = _diagInfoCache ?? (await readInfo());
    await _copyText(
      `${_diagSummaryText(info)}\n\n${_diagReportText(info, _diagRosterText)}`,
      '✓ Diagnostics copied',
    );
  } catch (error) {
    toast(`Copy failed: ${(error as Error).message}`);
  }
}
