import { expect, test } from 'vitest';
import { withSidesChanged } from './sides';

test('every record that names a parent names the other one, and nothing else changes', () => {
  const records = {
    parentNames: { admin: 'Hannah', coparent: 'Ben' },
    healthShare: { 'adult:coparent': 'private', k1: 'shared' },
    onboard: { coparent: 'auto' },
    emailTriage: { mail: { r: { coparent: 5 } } },
    _at: { 'health adult:admin': 1, 'admin’s name': 2, heard: 3 },
    events: [
      { id: 'm1', _role: 'admin', text: 'admin', kidId: 'adult:coparent' },
      { id: 'm2', _role: 'archive' },
    ],
    listOps: [{ kind: 'names-op', coparent: 'Ben' }, { item: { owner: 'coparent', who: 'both' } }],
  };
  const changed = {
    parentNames: { coparent: 'Hannah', admin: 'Ben' },
    healthShare: { 'adult:admin': 'private', k1: 'shared' },
    onboard: { coparent: 'auto' },
    emailTriage: { mail: { r: { admin: 5 } } },
    _at: { 'health adult:coparent': 1, 'co-parent’s name': 2, heard: 3 },
    events: [
      { id: 'm1', _role: 'coparent', text: 'admin', kidId: 'adult:admin' },
      { id: 'm2', _role: 'archive' },
    ],
    listOps: [{ kind: 'names-op', admin: 'Ben' }, { item: { owner: 'admin', who: 'both' } }],
  };
  expect(withSidesChanged(records)).toEqual(changed);
  expect(withSidesChanged({ admin: { name: 'Hannah' }, parentNames: { coparent: 'Ben' } })).toEqual({
    parentNames: { coparent: 'Hannah', admin: 'Ben' },
  });
});
