import type { Protocol } from 'devtools-protocol';
import type { MainWindowOptions } from '../index';
import type { Session } from './devtools';

const levels: Partial<Record<Protocol.Runtime.ConsoleAPICalledEvent['type'], string>> = {
  debug: 'verbose',
  warning: 'warn',
  error: 'error',
  assert: 'error',
};

/** Hands on what the page writes to its console, and its uncaught errors. */
export function forwardConsole(
  page: Session,
  { onConsole, onFailure }: Pick<MainWindowOptions, 'onConsole' | 'onFailure'>,
  isOwnLine: (text: unknown) => boolean,
): void {
  page.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    if (isOwnLine(args[0]?.value)) return;
    const from = stackTrace?.callFrames[0];
    const text = args.map(textOf).join(' ');
    onConsole(levels[type] ?? 'info', text, from?.url ?? '', (from?.lineNumber ?? -1) + 1);
    release(args);
  });
  page.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text, url = '', lineNumber } }) => {
    onConsole('error', exception?.description ?? text, url, lineNumber + 1);
    if (exception) release([exception]);
    // A script that comes from a file is nobody's own to the browser, which tells the page nothing of what fails in it.
    else onFailure(`${text} @ ${url}:${lineNumber + 1}`);
  });

  /** What was written stays in the page's memory until then. */
  function release(objects: Protocol.Runtime.RemoteObject[]): void {
    for (const { objectId } of objects)
      if (objectId) page.send('Runtime.releaseObject', { objectId }).catch(() => undefined);
  }
}

function textOf({ type, value, className, description, preview }: Protocol.Runtime.RemoteObject): string {
  if (type === 'string') return String(value);
  const fields = preview?.properties.map((each) => [each.name, each.value ?? each.type]);
  if (fields && className === 'Array') return `[${fields.map(([, field]) => field).join(', ')}]`;
  if (fields && className === 'Object') return `{${fields.map((field) => field.join(': ')).join(', ')}}`;
  return description ?? String(value);
}
