// For tests: a family's computers, each with a page and a disk of its own, at one local relay.

import { vi } from 'vitest';
import { createFamily } from '../../../tools/phone';
import { startRelay } from '../../../tools/relay/server';
import { trustingFetch } from '../../../tools/relay/trust';
import type { FamilyDocument, MailPage } from '../../shared/document';
import { fakeBridge, type Answers } from '../core/fake-bridge';

export type TestFamily = Awaited<ReturnType<typeof openFamily>>;
export type Computer = Awaited<ReturnType<typeof startComputer>>;

export async function openFamily() {
  const relay = await startRelay();
  const { account, token } = await createFamily(relay);
  vi.stubGlobal('fetch', trustingFetch(relay.certificate));
  /** What the pages said, the last one last. */
  const said: string[] = [];
  const toast = {
    classList: { add: () => undefined, remove: () => undefined },
    set textContent(words: string) {
      said.push(words);
    },
  };
  vi.stubGlobal('document', {
    hasFocus: () => true,
    getElementById: (id: string) => (id === 'toast' ? toast : null),
  });
  vi.stubGlobal('navigator', { onLine: true });
  return { relay, account, token, said };
}

export interface Disk {
  records: Partial<FamilyDocument>;
  /** The long texts of its mail. */
  pages?: Record<string, MailPage>;
  /** Or only for these records: there is always room for a small one. */
  full?: boolean | (keyof FamilyDocument)[];
}

/** Started again with the same disk, it knows what was saved. With several, `use` says whose turn it is. */
export async function startComputer(family: TestFamily, disk: Disk = { records: {} }, answers: Answers = {}) {
  vi.resetModules();
  // It would go on reading mail, and saving it, after its test. It has tests of its own.
  vi.doMock('./queue', () => ({ processInboxAnalysisQueue: async () => undefined }));
  const { relay, account, token } = family;
  const { kinhaven } = fakeBridge({
    'storage:set': (key, value) => {
      const isFull = Array.isArray(disk.full) ? disk.full.some((each) => each === key) : !!disk.full;
      if (!isFull) Object.assign(disk.records, { [key]: structuredClone(value) });
      return !isFull;
    },
    'mail-pages:read': (ids) => ids.map((id) => disk.pages?.[id] ?? null),
    'mail-pages:keep'(pages) {
      if (disk.full) return [];
      disk.pages = { ...disk.pages, ...pages };
      return Object.keys(pages);
    },
    'mail-pages:keep-only'(ids) {
      const kept = Object.entries(disk.pages ?? {}).filter(([id]) => ids.includes(id));
      disk.pages = Object.fromEntries(kept);
    },
    'relay:time': () => Date.now(),
    'relay:get-metadata': () => ({ ok: true, url: relay.url, account, token, paired: true }),
    'doc:extract-text': ({ buffer }) => ({ ok: true, text: Buffer.from(buffer ?? []).toString() }),
    ...answers,
  });
  const [{ state, ensureLists }, { _sync }, ...modules] = await Promise.all([
    import('../core/state'),
    import('../core/sync-state'),
    import('./check'),
    import('./item'),
    import('./change'),
    import('./triage'),
    import('./triage-fold'),
    import('./toggle-read'),
    import('./attachment-text'),
    import('./peek'),
    import('./screen/housekeeping'),
  ]);
  const { config = {}, inbox = [], dismissedEmails = [], listOps = [] } = structuredClone(disk.records);
  Object.assign(state, { config, inbox, dismissedEmails, listOps, view: 'inbox' });
  ensureLists();
  const [check, item, change, triage, fold, read, text, peek, housekeeping] = modules;
  /** A sync pass has just brought all that the family did. */
  const hear = () => void (_sync.relay.lastPull = new Date().toISOString());
  hear();
  /** The family has been handed over to its phones, or is back. */
  const keepArchive = (archiveOnly: boolean) => void Object.assign(_sync.relay, { archiveOnly });
  const use = () => Object.assign(globalThis, { kinhaven });
  return {
    state,
    disk,
    use,
    hear,
    keepArchive,
    ...check,
    ...item,
    ...change,
    ...triage,
    ...fold,
    ...read,
    ...text,
    ...peek,
    ...housekeeping,
  };
}
