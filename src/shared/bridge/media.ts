import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface MediaArea {}

export const media = area<MediaArea>()({});
