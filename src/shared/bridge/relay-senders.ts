import { area, request } from './table';

/** Whose mail the relay lets into the family's mailbox. It alone holds the list; null: it didn't answer. */
export interface RelaySendersArea {
  allowlist(): Promise<{ allow: string[] } | null>;
  /** Replaces the whole list, and answers it as it now stands. */
  allowlistSet(allow: readonly string[]): Promise<{ allow: string[] } | null>;
}

export const relaySenders = area<RelaySendersArea>()({
  allowlist: request('relay:allowlist'),
  allowlistSet: request('relay:allowlist-set'),
});
