import type { Leaving } from '../leaving';
import type { Result } from '../result';
import { area, request } from './table';

type Format = 'pdf' | 'html';

export interface NewsletterArea {
  /** Asks a parent where a page is to be saved. `defaultName` comes without its extension. */
  pickPlace(defaultName?: string, format?: Format): Promise<Result<{ filePath: string }>>;
  /** Saves it there; as a PDF where nothing else is said. */
  export(
    page: Leaving<{ html: string; format?: Format; filePath: string }>,
  ): Promise<Result<{ filePath: string }>>;
  /** Draws a page as a PNG that a parent can attach to a message. `width` in pixels. */
  image(
    page: Leaving<{ html: string; name?: string; width?: number }>,
  ): Promise<Result<{ filePath: string; bytes: number }>>;
}

export const newsletter = area<NewsletterArea>()({
  pickPlace: request(
    'newsletter:pick-place',
    (defaultName?: string, format?: Format): [{ defaultName?: string; format?: Format }] => [
      { defaultName, format },
    ],
  ),
  export: request('newsletter:export'),
  image: request('newsletter:image'),
});
