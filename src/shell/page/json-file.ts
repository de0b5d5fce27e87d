// Reads the text of a record.

import { membersIn } from '../../shared/long-list';
import { decodeText } from '../message';

const LONG = 64 * 1024;

export function readJson(bytes: Uint8Array): unknown {
  try {
    if (bytes.length > LONG) return readList(bytes);
  } catch {
    // Another record, or written another way.
  }
  return JSON.parse(decodeText(bytes));
}

function readList(bytes: Uint8Array): unknown[] {
  const list: unknown[] = [];
  for (const members of membersIn(bytes, new TextDecoder())) for (const member of members) list.push(member);
  return list;
}
