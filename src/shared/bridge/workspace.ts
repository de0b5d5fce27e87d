import { area, request } from './table';

export interface WorkspaceArea {
  /** The folder `Kinhaven` in the home folder, made when it is missing. */
  path(): Promise<string>;
}

export const workspace = area<WorkspaceArea>()({
  path: request('workspace:path'),
});
