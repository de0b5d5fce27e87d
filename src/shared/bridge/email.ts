import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface EmailArea {}

export const email = area<EmailArea>()({});
