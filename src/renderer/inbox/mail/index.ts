// What an opened e-mail brings to the page.

import { actions, withId, type Action } from '../../core/actions';
import { provide } from '../../core/hooks';
import { forgetSenderRule } from '../../core/family/sender-rules';
import { rememberChildFact } from '../child-facts';
import { reanalyzeCurrentEmail } from '../queue';
import { openFolder } from '../where-filed';
import type { InboxItem } from '../../../shared/document';
import { attachedTo, type Attached } from './attachment';
import * as files from './attachment-actions';
import { applyCaption, useEmailAsCaption } from './caption-picker';
import { fileEmailInKinhaven, quickFile } from './file-email';
import { fileFolderChanged, updateFileBtn } from './filing-controls';
import { openImageLightbox } from './image-lightbox';
import { fetchLateFiles } from './late-files';
import { closeEmailModal, openEmailModal, openInboxItem } from './opened';
import { applyFileEmailOp } from './replay';
import { _khDeskRecipeBanner, saveFromBanner } from './save-recipe';
import * as setup from './setup';
import { _backfillShareText } from './share-pages';
import * as suggestion from './suggestion';
import { changeWriters, letWritersIn } from './trusted';

export function openedMail(): void {
  const { allowKinhavenSuggest, allowKinhavenSuggestFromModal, safeDeleteEmail, renderSuggestion } =
    suggestion;
  const { openEmailSetup, renderAllowlist } = setup;
  provide({ openEmailModal, openInboxItem, safeDeleteEmail });
  provide({ allowKinhavenSuggest, allowKinhavenSuggestFromModal, renderSuggestion });
  provide({ fileEmailInKinhaven, quickFile, applyFileEmailOp, fetchLateFiles });
  provide({ openEmailSetup, renderAllowlist, letWritersIn, changeWriters });
  provide({ _khDeskRecipeBanner, _backfillShareText });
  actions({
    closeEmailModal,
    allowKinhavenSuggestFromModal,
    reanalyzeCurrentEmail,
    useEmailAsCaption,
    applyCaption: withId(applyCaption),
    safeDeleteEmail: withId(safeDeleteEmail),
    fileOpenEmail: withId(fileEmailInKinhaven),
    fileFolderChanged,
    updateFileBtn,
    forgetSenderRule: ({ dataset }) => forgetSenderRule(dataset['email'] ?? ''),
    rememberChildFact: (button) =>
      rememberChildFact(
        button.dataset['id'] ?? '',
        button.dataset['fact'] ?? '',
        button as HTMLButtonElement,
      ),
    khDeskSaveRecipe: saveFromBanner,
  });
  actions({
    summarizeAttachment: withFile(files.summarizeAttachment),
    viewEmailAttachment: withFile(files.viewEmailAttachment),
    addAttachmentToTimeline: withFile(files.addAttachmentToTimeline),
    quickSaveAttachment: withFile(files.quickSaveAttachment),
    enlargePreview: (button) => openImageLightbox(button.querySelector('img')?.src ?? ''),
    openMailFolder: ({ dataset: { folder = '', moment } }) => {
      closeEmailModal();
      openFolder(folder, moment);
    },
  });
  actions({
    copyEmail: setup.copyEmail,
    addTrustedSender: setup.addTrustedSender,
    removeTrustedSender: ({ dataset }) => setup.removeTrustedSender(dataset['email'] ?? ''),
  });
}

/** Nothing that a sender wrote reaches an action: a control names the place of its file in the open e-mail. */
function withFile(run: (item: InboxItem, each: Attached) => unknown): Action {
  return ({ dataset }) => {
    const item = openInboxItem();
    const each = item && attachedTo(item).find(({ key }) => key === dataset['key']);
    return each && run(item, each);
  };
}
