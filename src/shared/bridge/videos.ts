import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface VideosArea {}

export const videos = area<VideosArea>()({});
