import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface SecretsArea {}

export const secrets = area<SecretsArea>()({});
