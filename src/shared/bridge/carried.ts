import { area, request } from './table';

/** Pictures that travel inside their records. On this computer each is a file of its own, which the record names. */
export interface CarriedArea {
  /** Gives each data URL or page a file, the same one for the same. Rejects when the disk refuses. */
  keep(pictures: readonly string[]): Promise<string[]>;
  /** The pictures as they were handed in; null for one that is gone or damaged. */
  read(paths: readonly string[]): Promise<(string | null)[]>;
  /** The paths of all that are there. */
  all(): Promise<string[]>;
}

export const carried = area<CarriedArea>()({
  keep: request('carried:keep'),
  read: request('carried:read'),
  all: request('carried:all'),
});
