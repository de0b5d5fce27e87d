import type { Leaving } from '../leaving';
import type { Failure } from '../result';
import { area, request } from './table';

export interface WebCall {
  url: string;
  /** GET when left out. */
  method?: string;
  headers?: Record<string, string>;
  /** A text goes as it is, anything else as its JSON. */
  body?: unknown;
  /** Milliseconds for the whole exchange, 30,000 when left out. */
  timeout?: number;
}

export interface WebAnswer {
  /** The status is one of success. */
  ok: boolean;
  status: number;
  text: string;
  /** The body read as JSON; null when it is none. */
  json: unknown;
}

export interface ApiArea {
  /** Asks a service on the internet; never one of this computer or its own network. */
  call(what: Leaving<WebCall>): Promise<WebAnswer | Failure>;
}

export const api = area<ApiArea>()({
  call: request('api:call'),
});
