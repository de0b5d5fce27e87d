// Every feature of the page joins here with one line. Its function registers what the feature brings: its view, its
// actions, what others call by name. It runs once, before the family's records are loaded.

import { calendar } from './calendar';
import { calendarViews } from './calendar/views';
import { coParent } from './co-parent';
import { carriedPictures } from './core/records/carried';
import { dataHub } from './data-hub';
import { folders } from './folders';
import { gallery } from './gallery';
import { health } from './health';
import { help } from './help';
import { inbox } from './inbox';
import { letters } from './letters';
import { lists } from './lists';
import { memories } from './memories';
import { newsletter } from './newsletter';
import { people } from './people';
import { photoEditor } from './photo-editor';
import { recipes } from './recipes';
import { search } from './search';
import { settings, watchNewCode, watchUpdates } from './settings';
import { sync } from './sync';
import { mediaPublishing } from './sync/media';
import { drain } from './sync/media/drain';
import { snapshot } from './sync/snapshot';
import { timeline } from './timeline';
import { welcome } from './welcome';

export const features: readonly (() => void)[] = [
  carriedPictures,
  sync,
  drain,
  mediaPublishing,
  snapshot,
  timeline,
  folders,
  gallery,
  calendar,
  calendarViews,
  photoEditor,
  health,
  lists,
  recipes,
  letters,
  inbox,
  newsletter,
  people,
  coParent,
  dataHub,
  memories,
  search,
  help,
  settings,
  watchUpdates,
  watchNewCode,
  welcome,
];
