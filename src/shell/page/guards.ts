// Runs beside every document of the window in a world of its own, which the document's scripts can't reach: keeps the
// page where it is, refuses new windows and holds up the closing of a window that is only to be hidden. It also does
// for the host what only a page can do.

import { mayNavigateTo } from '../navigation';
import type { GuardNote, GuardStart, PageServices } from '../page-start';
import { isOnBattery, watchBattery } from './battery';
import { chooseFiles } from './choose-files';
import { readClipboard, writeClipboard } from './clipboard';
import { showNotice } from './notice';

declare const guardStart: GuardStart;

interface NavigateEvent extends Event {
  destination: { url: string };
  downloadRequest: string | null;
}

const send = (globalThis as unknown as Record<string, (text: string) => void>)[guardStart.binding]!;
const tell = (note: GuardNote): void => send(JSON.stringify(note));

for (const kind of ['click', 'auxclick']) addEventListener(kind, refuseNewWindow as EventListener, true);
for (const kind of ['dragover', 'drop']) addEventListener(kind, refuseStrayFile as EventListener);

if (window !== window.top) keepPlace();
else {
  const services: PageServices = {
    chooseFiles,
    isOnBattery,
    showNotice: (id, title, body, stays) =>
      showNotice(title, body, stays, (clicked) => tell({ notice: id, clicked })),
    readClipboard,
    writeClipboard,
  };
  Object.assign(globalThis, { services });
  const { navigation } = globalThis as unknown as { navigation?: EventTarget };
  navigation?.addEventListener('navigate', (event) => {
    const { destination, downloadRequest } = event as NavigateEvent;
    if (downloadRequest === null && !mayNavigateTo(destination.url)) event.preventDefault();
  });
  document.addEventListener('visibilitychange', () => tell({ visible: !document.hidden }));
  watchBattery((onBattery) => tell({ onBattery }));
  if (guardStart.holdClose)
    addEventListener('beforeunload', (event) => {
      event.preventDefault();
      event.returnValue = 'hide';
    });
}

/** A mail is drawn anew when its pictures have come. Whoever reads it by then stays where they are. */
function keepPlace(): void {
  const place = Number(window.name);
  const goBack = (): void => scrollTo(0, place);
  if (place) {
    goBack();
    addEventListener('load', goBack);
  }
  addEventListener('scroll', () => void (window.name = String(Math.round(scrollY))));
}

function refuseNewWindow(event: MouseEvent): void {
  const from = event.composedPath()[0];
  const link = from instanceof Element ? from.closest<HTMLAnchorElement>('a[href], area[href]') : null;
  if (!link) return;
  const target = (link.target || document.querySelector<HTMLBaseElement>('base[target]')?.target) ?? '';
  // A frame shows a mail or a preview, and no link takes its place.
  const stays = window === window.top && /^(_self|_parent|_top|)$/i.test(target);
  const asked = event.ctrlKey || event.metaKey || event.shiftKey || event.button === 1;
  if (stays && !asked) return;
  event.preventDefault();
  tell({ newWindow: new URL(link.getAttribute('href')!, document.baseURI).href });
}

/** A file that is dropped where nothing takes it would open in place of the app. */
function refuseStrayFile(event: DragEvent): void {
  const { target, dataTransfer } = event;
  if (event.defaultPrevented || !dataTransfer?.types.includes('Files')) return;
  if (target instanceof Element && target.matches('input[type="file"]')) return;
  event.preventDefault();
  dataTransfer.dropEffect = 'none';
}
