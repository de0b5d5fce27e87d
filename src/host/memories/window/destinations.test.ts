import { expect, test } from 'vitest';
import { defaultSettings } from '../../../shared/settings';
import { destinationsOf } from './destinations';

const { classify, navAllowed } = destinationsOf({
  ...defaultSettings.snapchat,
  accountHost: 'accounts.snaps.example',
  pageHosts: ['snaps.example', 'www.snaps.example'],
  storageHost: 'storage.example',
});

test.each([
  ['https://ACCOUNTS.snaps.example/v2', true],
  ['https://snaps.example', true],
  ['https://bucket.storage.example/x', true],
  ['https://storage.example/x', true],
  ['http://accounts.snaps.example/', false],
  ['https://other.snaps.example/', false],
  ['https://storage.example.evil.example/', false],
  ['https://evilstorage.example/', false],
  ['https://evil.example/https://snaps.example', false],
  ['file:///home', false],
  ['about:blank', false],
  ['', false],
])('the window itself may show %s: %s', (url, allowed) => {
  expect(navAllowed(url)).toBe(allowed);
});

const STORAGE = 'https://storage.example/a';
test.each([
  ['mydata~1-2 (1).zip', 'text/plain', 'https://elsewhere.example/a', 'zip'],
  ['mydata~1.zip', 'Text/XML ; charset=UTF-8', STORAGE, 'stub'],
  ['mydata~1.ZIP', 'application/xml', 'https://elsewhere.example/a', 'zip'],
  ['data', 'application/x-zip-compressed', 'https://elsewhere.example/a', 'zip'],
  ['photo.jpg', 'application/octet-stream', STORAGE, 'zip'],
  ['photo.jpg', 'application/octet-stream', 'https://elsewhere.example/a', null],
  ['photo.jpg', 'image/jpeg', STORAGE, null],
])('%s of type %s from %s is taken for %s', (name, mime, url, kind) => {
  expect(classify({ name, mime, url })).toBe(kind);
});
