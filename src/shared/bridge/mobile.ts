import type { Result } from '../result';
import { area, event, off, request } from './table';

/** A moment that a phone has sent to this computer. */
export interface PhoneCapture {
  kidId: string | null;
  type: string;
  text: string;
  /** Where the photo lies in the archive. */
  photo: string | null;
  source: 'mobile';
}

export interface PhoneAddress {
  /** The address to open on the phone: the tunnel's, where there is one, else the local one. */
  url: string;
  lanUrl: string;
  tunnelUrl: string | null;
  /** `url` as a code to scan. */
  qr: string;
  tunnelReady?: boolean;
}

export interface MobileArea {
  /** Serves the phone's page on the local network, and begins a public tunnel to it when there is none. */
  start(): Promise<Result<PhoneAddress>>;
  /** Leaves a message for the phone. */
  push(text: string): Promise<{ ok: true }>;
  onCapture(callback: (capture: PhoneCapture) => void): void;
  onIncoming(callback: (message: { text: string }) => void): void;
  offIncoming(callback: (message: { text: string }) => void): void;
  onTunnelReady(callback: (tunnel: { url: string; qr: string }) => void): void;
  onTunnelProgress(callback: (progress: { message: string }) => void): void;
}

export const mobile = area<MobileArea>()({
  start: request('mobile:start'),
  push: request('mobile:push', (text: string) => [{ text }]),
  onCapture: event('mobile:capture'),
  onIncoming: event('mobile:incoming'),
  offIncoming: off('mobile:incoming'),
  onTunnelReady: event('mobile:tunnel-ready'),
  onTunnelProgress: event('mobile:tunnel-progress'),
});
