import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface AsrArea {}

export const asr = area<AsrArea>()({});
