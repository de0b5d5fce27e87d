import type { Result } from '../result';
import { area, request } from './table';

export interface HealthArea {
  /** A document or photo for a health record, copied into the archive. */
  pickAttachment(
    childId?: string | null,
  ): Promise<Result<{ path: string; name: string; mime: string; isImage: boolean }>>;
}

export const health = area<HealthArea>()({
  pickAttachment: request(
    'health:pick-attachment',
    (childId?: string | null): [{ childId?: string | null }] => [{ childId }],
  ),
});
