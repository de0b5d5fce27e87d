// Snapchat's memories on their way to the family, as the data hub shows them on the computer that keeps the archive.

import { actions } from '../core/actions';
import { provide } from '../core/hooks';
import * as deeds from './deeds';
import { _snapHubRefresh, _snapOffered } from './entry';
import './memories.css';

export function memories(): void {
  provide({ _snapOffered, _snapHubRefresh: () => void _snapHubRefresh() });
  const { snapOpenIntro, snapCloseIntro, snapOpenWindow, snapUseFiles, snapFinishWindow, snapKeepOnMac } =
    deeds;
  actions({ snapOpenIntro, snapCloseIntro, snapOpenWindow, snapUseFiles, snapFinishWindow, snapKeepOnMac });
  actions({
    snapStart: ({ dataset }) => deeds.snapStart(dataset['run'] ?? ''),
    snapContinue: ({ dataset }) => deeds.snapContinue(dataset['run'] ?? ''),
    snapPause: ({ dataset }) => deeds.snapPause(dataset['run'] ?? ''),
    snapRetryPart: ({ dataset }) => deeds.snapRetryPart(Number(dataset['n']), dataset['run'] ?? ''),
    snapShowWindow: ({ dataset }) => deeds.snapShowWindow(dataset['run'] ?? ''),
    snapDone: ({ dataset }) => deeds.snapDone(dataset['run'] ?? ''),
  });
}
