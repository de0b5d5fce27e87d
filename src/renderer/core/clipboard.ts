import { toast } from './basics';

/** Copies text for a parent and says `done`. Answers whether it was copied. */
export async function _copyText(text: string, done: string): Promise<boolean> {
  if (!text) return false;
  const copied = (await byHost(text)) || (await byPage(text));
  toast(copied ? done : 'Couldn’t copy automatically — select the text and copy it manually');
  return copied;
}

async function byHost(text: string): Promise<boolean> {
  const answer = await kinhaven.clipboard.write({ text }).catch(() => null);
  return !!answer && answer.ok !== false;
}

async function byPage(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    return false;
  }
}
