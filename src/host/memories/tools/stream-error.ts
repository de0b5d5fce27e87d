// Why the reading of a part ended early. Callers branch on the code, never on the message.

export type StreamErrorCode =
  /** The pass stops, or a parent paused it. */
  | 'SR_STOPPED'
  | 'STALLED'
  | 'DROPPED'
  /** What was kept of the part doesn't go with what came now. */
  | 'STITCH_BAD'
  /** Nobody has signed in to the service. */
  | 'NO_SESSION'
  | 'BAD_URL';

export class StreamError extends Error {
  constructor(
    readonly code: StreamErrorCode,
    message: string,
  ) {
    super(message);
  }
}

export function _srAbortErr(): StreamError {
  return new StreamError('SR_STOPPED', 'stopped');
}
