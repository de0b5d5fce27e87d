import { kidById, toast } from '../core/basics';
import { state } from '../core/state';
import { keepChange } from '../sharing/change';

/** Remembers something that an e-mail tells about a child. It stays on this computer. */
export async function rememberChildFact(
  kidId: string,
  fact: string,
  btn?: HTMLButtonElement | null,
): Promise<void> {
  if (!kidId || !fact) return toast('Add a child first');
  const profiles = (state.config.childProfiles ??= {});
  if (!Object.hasOwn(profiles, kidId)) profiles[kidId] = { facts: [] };
  const { facts } = profiles[kidId]!;
  if (!facts.some(({ text }) => text.toLowerCase() === fact.toLowerCase())) {
    facts.push({ text: fact, source: 'email', ts: new Date().toISOString() });
    if (!(await keepChange('config', { say: '' }))) return;
  }
  if (btn) {
    btn.textContent = '✓ Saved';
    btn.disabled = true;
    btn.classList.add('good');
  }
  toast(`✓ Kinhaven will remember this about ${kidById(kidId)?.name ?? 'them'}`);
}
