import { expect, test } from 'vitest';
import { _srNamespace, mediaId, uuidV5 } from './content-id';

const DNS = '6ba7b810-9dad-11d1-80b4-00c04fd430c8';

test('a name has the id that RFC 4122 gives it', () => {
  expect(uuidV5(DNS, 'www.example.com')).toBe('2ed6657d-e927-568b-95e1-2665a8aea6a2');
  expect(uuidV5(DNS.toUpperCase(), Buffer.from('www.example.com'))).toBe(
    '2ed6657d-e927-568b-95e1-2665a8aea6a2',
  );
  expect(() => uuidV5('family', 'a')).toThrow(expect.objectContaining({ code: 'BAD_NAMESPACE' }));
});

test('a photo’s id is the family’s own and never changes from one version to the next', () => {
  const digest = 'ab'.repeat(32);
  const [ours, theirs] = [1, 2].map((byte) => _srNamespace(Buffer.alloc(32, byte)));
  expect(ours).toBe('89926380-9ce4-5ff6-a1e2-6f7622611e45');
  expect(mediaId(ours!, digest.toUpperCase())).toBe(mediaId(ours!, digest));
  expect(mediaId(theirs!, digest)).not.toBe(mediaId(ours!, digest));
  expect(() => mediaId(ours!, digest.slice(1))).toThrow(expect.objectContaining({ code: 'BAD_DIGEST' }));
});
