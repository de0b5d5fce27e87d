import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface WorkspaceArea {}

export const workspace = area<WorkspaceArea>()({});
