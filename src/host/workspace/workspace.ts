// Plain file work in the workspace folder, each step done whole before the next request is looked at.

import { mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { fs } from '../../shared/bridge/fs';
import type { Handlers } from '../../shared/bridge/table';
import type { workspace } from '../../shared/bridge/workspace';
import type { Result } from '../../shared/result';
import { _atomicWriteSync } from '../core/atomic-write';
import { createGuard, type Guard } from './guard';

export function workspaceChannels(
  { root, _fsGuard, isRoot }: Guard = createGuard(),
): Handlers<typeof workspace> & Handlers<typeof fs> {
  return {
    'workspace:path'() {
      mkdirSync(root, { recursive: true });
      return root;
    },

    'fs:read': ({ filePath }) => answer(() => ({ content: readFileSync(_fsGuard(filePath), 'utf8') })),

    'fs:write': ({ filePath, content }) =>
      answer(() => {
        const file = _fsGuard(filePath);
        mkdirSync(dirname(file), { recursive: true });
        _atomicWriteSync(file, content);
        return { filePath: file };
      }),

    'fs:mkdir': ({ dirPath }) =>
      answer(() => {
        const folder = _fsGuard(dirPath);
        mkdirSync(folder, { recursive: true });
        return { dirPath: folder };
      }),

    'fs:list': ({ dirPath }) =>
      answer(() => {
        const folder = _fsGuard(dirPath);
        const entries = readdirSync(folder, { withFileTypes: true }).map((entry) => ({
          name: entry.name,
          isDir: entry.isDirectory(),
          path: join(folder, entry.name),
        }));
        return { entries };
      }),

    'fs:delete': ({ filePath }) =>
      answer(() => {
        const target = _fsGuard(filePath);
        if (isRoot(target)) throw new Error('Cannot delete workspace root');
        rmSync(target, { recursive: true, force: true });
        return {};
      }),
  };
}

function answer<Fields extends object>(act: () => Fields): Result<Fields> {
  try {
    return { ok: true, ...act() };
  } catch (error) {
    return { ok: false, error: (error as Error).message };
  }
}
