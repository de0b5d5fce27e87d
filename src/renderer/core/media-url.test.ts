import { expect, test } from 'vitest';
import { mediaUrl } from './media-url';

test.each([
  ['/home/ana/Kin haven/100% #1?.jpg', 'file:///home/ana/Kin%20haven/100%25%20%231%3F.jpg'],
  ['C:\\Users\\Ana\\It’s (1).jpg', 'file:///C:/Users/Ana/It%E2%80%99s%20%281%29.jpg'],
  ["D:/a'b.jpg", 'file:///D:/a%27b.jpg'],
  ['\\\\nas\\family photos\\a.jpg', 'file://nas/family%20photos/a.jpg'],
  ['/back\\slash.jpg', 'file:///back%5Cslash.jpg'],
  ['data:image/png;base64,AA==', 'data:image/png;base64,AA=='],
  [null, ''],
  ['HTTPS://stranger.example/a.png', ''],
])('%s', (path, address) => expect(mediaUrl(path)).toBe(address));
