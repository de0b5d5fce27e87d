import { expect, test, vi } from 'vitest';
import { createLifecycle } from './lifecycle';

test('quitting tidies up in order, closes the windows and ends once, whatever fails', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const done: string[] = [];
  const life = createLifecycle(() => void done.push('exit'));
  life.onQuitBegin(() => {
    done.push('socket');
    throw new Error('It was not open.');
  });
  life.onQuitBegin(() => void done.push('flag'));
  life.onAllWindowsClosed(() => void done.push('all closed'));
  const closed = life.opened(() => {
    done.push('window');
    closed();
    return Promise.reject(new Error('It hung.'));
  });
  life.quit();
  life.quit();
  await vi.waitFor(() => expect(done).toEqual(['socket', 'flag', 'window', 'exit']));
  vi.mocked(console.error).mockRestore();
});

test('the last window that closes by itself says so', () => {
  const allClosed = vi.fn<() => void>();
  const life = createLifecycle(() => undefined);
  life.onAllWindowsClosed(allClosed);
  const [first, second] = [0, 1].map(() => life.opened(() => Promise.resolve()));
  first!();
  first!();
  expect(allClosed).not.toHaveBeenCalled();
  second!();
  expect(allClosed).toHaveBeenCalledOnce();
});
