import { area, event } from './table';

/** The methods that stand on `kinhaven` itself. */
export interface TopLevel {
  onProtocolLink(callback: (link: string) => void): void;
}

export const top = area<TopLevel>()({
  onProtocolLink: event('app:link'),
});
