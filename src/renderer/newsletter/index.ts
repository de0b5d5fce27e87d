// What the family's newsletter brings to the page.

import { actions, withId } from '../core/actions';
import { keepAtClose } from '../core/forms/closing';
import { provide } from '../core/hooks';
import { view } from '../core/views';
import { sendArchivedNewsletter } from './archived';
import { birthdayMemory } from './birthday-card';
import { buildNewsletter, setupNewsletter } from './build';
import { _nlItems, _nlMeta } from './draft';
import { autogrowNL, growCaptions } from './draft-view';
import { addNLItem, nlAddPhotoMoment, nlCardDelete, nlCardDeletePhoto } from './edit';
import { exportNewsletter } from './export';
import { nlPickMoment, openNLMomentPicker } from './moment-picker';
import './newsletter.css';
import { renderNewsletterHTML } from './page';
import { previewNewsletter } from './preview';
import * as publish from './publish';
import { pubAddContact, pubToggle } from './recipients';
import {
  filesOfDrafts,
  isDraftKept,
  itemsOfDrafts,
  keepSoon,
  keepWhatIsWritten,
  saveNLDraft,
} from './saved-drafts';
import { lookForCalledOff, pubCancelJob } from './scheduled';
import * as share from './share';
import { askOfTakenBack } from './taken-back';

export function newsletter(): void {
  view('newsletter', setupNewsletter);
  addEventListener('resize', growCaptions);
  addEventListener('focus', () => void lookForCalledOff());
  keepAtClose(() => (isDraftKept() ? null : keepWhatIsWritten()));
  provide({
    filesOfDrafts,
    itemsOfDrafts,
    buildNewsletter,
    sendArchivedNewsletter,
    askOfTakenBack,
    renderNewsletterHTML,
    birthdayMemory,
  });
  actions({
    buildNewsletter,
    nlTitle: (heading) => {
      if (_nlMeta) _nlMeta.title = heading.innerText.replace(/\s+/g, ' ').trim();
      keepSoon();
    },
    nlTitleDone: (heading) => heading.blur(),
    nlCaption: (element) => {
      const box = element as HTMLTextAreaElement;
      const item = _nlItems?.[Number(box.dataset['item'])];
      if (item) item.text = box.value;
      autogrowNL(box);
      keepSoon();
    },
    nlCardDeletePhoto: ({ dataset }) => nlCardDeletePhoto(Number(dataset['item']), Number(dataset['photo'])),
    nlCardDelete: ({ dataset }) => nlCardDelete(Number(dataset['item'])),
    nlAddPhotoMoment,
    addNLItem,
    openNLMomentPicker,
    nlPickMoment: withId(nlPickMoment),
    saveNLDraft: () => saveNLDraft(),
    previewNewsletter,
    exportNewsletter: () => exportNewsletter('pdf'),
  });
  actions({
    publishNow: publish.publishNow,
    publishLater: publish.publishLater,
    pubSetWhen: withId(publish.pubSetWhen),
    pubToggle: ({ dataset }) => pubToggle(dataset['email'] ?? ''),
    pubAddContact,
    doPublish: publish.doPublish,
    pubCancelJob: withId(pubCancelJob),
  });
  actions({
    switchShareTab: withId(share.switchShareTab),
    saveShareImage: share.saveShareImage,
    shareTo: withId(share.shareTo),
    promptAddShareContact: share.promptAddShareContact,
    emailNLtoList: share.emailNLtoList,
  });
}
