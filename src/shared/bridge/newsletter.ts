import type { Leaving } from '../leaving';
import type { Result } from '../result';
import { area, request } from './table';

export interface NewsletterArea {
  /** Saves a page where a parent chooses; as a PDF where nothing else is said. */
  export(
    page: Leaving<{
      html: string;
      format?: 'pdf' | 'html';
      /** Without its extension. */
      defaultName?: string;
    }>,
  ): Promise<Result<{ filePath: string }>>;
  /** Draws a page as a PNG that a parent can attach to a message. `width` in pixels. */
  image(
    page: Leaving<{ html: string; name?: string; width?: number }>,
  ): Promise<Result<{ filePath: string; bytes: number }>>;
}

export const newsletter = area<NewsletterArea>()({
  export: request('newsletter:export'),
  image: request('newsletter:image'),
});
