// Notices of a Linux desktop, shown by whichever program it has for them.

import type { NoticeOptions } from '../index';
import type { Bus } from './bus';

const NAME = 'org.freedesktop.Notifications';
const PATH = '/org/freedesktop/Notifications';
const urgencies = { low: 0, normal: 1, critical: 2 };

/** Fails when the desktop shows no notices. */
export function createNotices(
  bus: () => Promise<Bus>,
  icon: string,
): (notice: NoticeOptions) => Promise<void> {
  const live = new Map<number, () => void>();
  let listeningOn: Bus | null = null;
  let readsMarkup = false;

  async function listen(to: Bus): Promise<void> {
    const [abilities] = await to.call(NAME, PATH, `${NAME}.GetCapabilities`);
    readsMarkup = (abilities as string[]).includes('body-markup');
    listeningOn = to;
    live.clear();
    await to.listen(`${NAME}.ActionInvoked`, (id) => live.get(id as number)?.());
    await to.listen(`${NAME}.NotificationClosed`, (id) => void live.delete(id as number));
  }

  return async ({ title, body, urgency = 'normal', onClick }) => {
    const to = await bus();
    if (to !== listeningOn) await listen(to);
    const text = readsMarkup ? body.replace(/[&<>]/g, (sign) => `&#${sign.charCodeAt(0)};`) : body;
    const hints = { urgency: ['y', urgencies[urgency]] };
    // An action of this name is the click on the notice itself.
    const values = ['Kinhaven', 0, icon, title, text, ['default', 'Open'], hints, -1];
    const [id] = await to.call(NAME, PATH, `${NAME}.Notify`, 'susssasa{sv}i', ...values);
    live.set(id as number, onClick);
  };
}
