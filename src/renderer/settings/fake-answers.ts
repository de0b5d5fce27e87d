// For tests: what every drawing of the settings asks for, on a computer that has a disk and no connection.

import type { Answers } from '../core/fake-bridge';

const offline = { ok: false, error: 'offline' } as const;

export const diagInfo = {
  ok: true,
  version: '0.1.38',
  platform: 'linux',
  arch: 'x64',
  osVersion: '6.1',
  deviceId: '3fa94c07d1e2',
  errorCount: 0,
  logTail: '',
  wsState: 'open',
} as const;

export const answers: Answers = {
  'storage:set': () => true,
  'relay:coparent-status': () => offline,
  'relay:left-families': () => [],
  'relay:account-email': () => offline,
  'relay:devices': () => offline,
  'diag:info': () => diagInfo,
};
