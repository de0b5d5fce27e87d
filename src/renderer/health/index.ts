// What the family's health records bring to the page.

import { actions, withId } from '../core/actions';
import { provide } from '../core/hooks';
import { view } from '../core/views';
import {
  addHealthToCalendar,
  selectHealthKid,
  showOlderHealth,
  toggleHealthChildShare,
  toggleHealthRecordScope,
} from './actions';
import { logDose, openHealthMed, suggestMed } from './dose';
import { openHealthDocument, openHealthPhoto } from './files';
import * as form from './form';
import { editHrPhoto, pickHealthAttachment, removeHrAttachment } from './form-file';
import { renderHealth } from './view';

export function health(): void {
  view('health', renderHealth);
  provide({ openHealthMed });
  actions({
    selectHealthKid: withId(selectHealthKid),
    showOlderHealth: withId(showOlderHealth),
    toggleHealthChildShare,
    toggleHealthRecordScope: withId(toggleHealthRecordScope),
    addHealthToCalendar: withId(addHealthToCalendar),
    openHealthPhoto: withId(openHealthPhoto),
    openHealthDocument: withId(openHealthDocument),
  });
  actions({
    openHealthRecord: withId(form.openHealthRecord),
    setHrKind: withId(form.setHrKind),
    setHrScope: withId(form.setHrScope),
    chooseHrPerson: (list) => form.chooseHrPerson((list as HTMLSelectElement).value),
    pickHealthAttachment,
    removeHrAttachment,
    editHrPhoto,
    saveHealthRecord: form.saveHealthRecord,
    deleteHealthRecord: form.deleteHealthRecord,
  });
  actions({ openHealthMed, suggestMed: withId(suggestMed), logDose });
}
