import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface ImportCloudArea {}

export const importCloud = area<ImportCloudArea>()({});
