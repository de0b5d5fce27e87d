import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface PhotosArea {}

export const photos = area<PhotosArea>()({});
