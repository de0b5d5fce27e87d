/** Why the app can't start, in words that tell a parent what to do. */
export function startTrouble(error: unknown, userDataDir: string): string {
  const { code, message } = error as NodeJS.ErrnoException;
  if (!code) return message;
  const reason =
    reasons[code] ?? `The system says: ${message.replace(/^E[A-Z]+: /, '').replace(/,.*$/s, '')}.`;
  return `Kinhaven can’t write to the folder where it keeps your family’s records:\n${userDataDir}\n\n${reason}`;
}

const refused = 'This account isn’t allowed to change it. Ask whoever looks after this computer.';
const reasons: Record<string, string> = {
  ENOSPC: 'The disk is full. Free some space and open Kinhaven again.',
  EROFS: 'The disk can only be read.',
  EACCES: refused,
  EPERM: refused,
};
