import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface NewsletterArea {}

export const newsletter = area<NewsletterArea>()({});
