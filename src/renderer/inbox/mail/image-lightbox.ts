import { openDialog } from '../../core/forms/dialogs';
import { html } from '../../core/markup';

/** Above everything else of the page. */
const TOP = 1000;

/** Shows a picture as large as it is and the window lets it be. Any click and Escape close it, and run `onClose`. */
export function openImageLightbox(address: string, onClose?: () => void): HTMLElement {
  const { veil } = openDialog(
    html`<h2 class="unseen">Picture</h2>
      <img src="${address}" alt="" data-do="closeDialog" />`,
    { level: TOP, className: 'mail-picture', onClose },
  );
  return veil;
}

/** Whether this window can draw what lies at the address. */
export function canShow(address: string): Promise<boolean> {
  const picture = new Image();
  picture.src = address;
  return picture.decode().then(
    () => true,
    () => false,
  );
}
