/** The answer of most host operations: the fields asked for, or a sentence that a parent can act on. */
export type Result<Fields extends object = object> = ({ ok: true } & Fields) | Failure;

export interface Failure {
  ok: false;
  error?: string;
  /** Set when a parent closed a picker without choosing. */
  canceled?: boolean;
}
