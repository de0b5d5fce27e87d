import { expect, test, vi } from 'vitest';
import { askAhead } from './ahead';

test('what was asked ahead answers the first request for it, and no later one', async () => {
  let asked = 0;
  const request = vi.fn((channel: string, args: unknown[]) =>
    channel === 'gone' ? Promise.reject(new Error('gone')) : Promise.resolve([channel, ...args, ++asked]),
  );
  const transport = askAhead({ request, listen: () => undefined }, [['get', 'a'], ['all'], ['gone']]);
  expect(request).toHaveBeenCalledTimes(3);
  expect(await transport.request('get', ['b'])).toEqual(['get', 'b', 3]);
  expect(await transport.request('get', ['a'])).toEqual(['get', 'a', 1]);
  expect(await transport.request('get', ['a'])).toEqual(['get', 'a', 4]);
  expect(await transport.request('all', [])).toEqual(['all', 2]);
  await expect(transport.request('gone', [])).rejects.toThrow('gone');
});
