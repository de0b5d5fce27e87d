// @vitest-environment happy-dom
import { readdirSync, readFileSync } from 'node:fs';
import { join, posix, sep } from 'node:path';
import { beforeAll, expect, onTestFinished, test } from 'vitest';
import { sampleFamily } from '../../tools/sample-family';
import { createKinhaven } from '../shared/bridge/index';
import { defaultSettings } from '../shared/settings';
import { hasAction } from './core/actions';
import { listenForDialogs } from './core/forms/dialogs';
import { isProvided, type Hooks } from './core/hooks';
import { loadAll, startPage, state } from './core/state';
import { _sync } from './core/sync-state';
import { hasView, navigation, switchView } from './core/views';
import { features } from './features';
import { notices } from './notices';
import { today } from './today';

const page = readFileSync('src/renderer/index.html', 'utf8');
const files = new Map(
  readdirSync('src/renderer', { recursive: true, encoding: 'utf8' })
    .filter((file) => file.endsWith('.ts') && !/\.(test|bench)\.ts$|fake-/.test(file))
    .map((file) => [
      file.replaceAll(sep, '/').replace(/\.ts$/, ''),
      readFileSync(join('src/renderer', file), 'utf8').replace(/^ *\/\/.*$/gm, ''),
    ]),
);
const code = [...files.values()];

beforeAll(() => {
  // A host that never answers: what stands on the screen is drawn before it does.
  const silent = { request: () => new Promise(() => undefined), listen: () => undefined };
  const kinhaven = createKinhaven(silent, { platform: 'linux', version: '1.0.0' });
  Object.assign(globalThis, { kinhaven, kinhavenSettings: defaultSettings });
  document.body.innerHTML = /<body>(.*)<script/s.exec(page)![1]!;
  startPage();
  listenForDialogs();
  navigation();
  for (const feature of [notices, today, ...features]) feature();
});

test('whatever one feature calls another by is brought by one, and nothing else is', () => {
  const declared = code.flatMap((text) =>
    [...text.matchAll(/^( *)(?:export )?interface Hooks \{\n(.*?)^\1\}/gms)].flatMap(
      ([, indent, body = '']) =>
        [...body.matchAll(new RegExp(`^${indent}  (\\w+)\\(`, 'gm'))].map(([, name]) => name as keyof Hooks),
    ),
  );
  expect(declared.length).toBeGreaterThan(50);
  expect(declared.filter((name) => !isProvided(name))).toEqual([]);
  const isCalled = (name: string): boolean => code.some((text) => text.includes(`'${name}'`));
  expect(declared.filter((name) => !isCalled(name))).toEqual([]);
});

test('no feature imports a dialog or a view of another one', () => {
  const screens = [...files].flatMap(([file, text]) =>
    /\b(openDialog|keepDialog|openWriting|openForm|view)\(/.test(text) ? file : [],
  );
  expect(screens.length).toBeGreaterThan(50);
  const featureOf = (path: string) => path.split('/')[0]!;
  const wrong = [...files].flatMap(([file, text]) =>
    [...text.matchAll(/ from '(\.[^']+)'/g)]
      .map(([, path]) => posix.join(posix.dirname(file), path!))
      .filter((to) => file.includes('/') && ![featureOf(file), 'core'].includes(featureOf(to)))
      .filter((to) => screens.includes(to) || screens.includes(`${to}/index`))
      .map((to) => `${file} → ${to}`),
  );
  expect(wrong).toEqual([]);
});

test('every control that is written down has an action', () => {
  const named = [page, ...code].flatMap((text) =>
    [...text.matchAll(/data-(?:do|awaits|on-\w+)="(\w+)"/g)].map(([, name]) => name!),
  );
  expect([...new Set(named)].filter((name) => !hasAction(name))).toEqual([]);
});

const views = [
  ...new Set(code.flatMap((text) => [...text.matchAll(/\bview\('(\w+)'/g)].map(([, name]) => name!))),
];

test('every view has its place in the page, and a button that leads there', () => {
  expect(views.length).toBeGreaterThan(10);
  const buttons = [page, ...code].join('\n');
  for (const name of views) {
    expect(
      document.getElementById(`view-${name}`),
      `<section id="view-${name}" class="view">`,
    ).not.toBeNull();
    expect(buttons, `a button with data-view="${name}"`).toContain(`data-view="${name}"`);
  }
});

test('every view opens for a family whose records are older than it', async () => {
  const silent = kinhaven;
  // Such a family has no file of it, and none of its fields.
  const request = (channel: string): Promise<unknown> =>
    /^(storage|calendar):/.test(channel)
      ? Promise.resolve(channel === 'storage:damaged' ? [] : null)
      : new Promise(() => undefined);
  Object.assign(globalThis, {
    kinhaven: createKinhaven({ request, listen: () => undefined }, { platform: 'linux', version: '1.0.0' }),
  });
  onTestFinished(() => void Object.assign(globalThis, { kinhaven: silent }));
  await loadAll();
  state.family = [{ id: 'k1', name: 'June' }];
  for (const name of views) {
    switchView(name);
    expect(document.getElementById(`view-${name}`)!.childElementCount, name).toBeGreaterThan(0);
  }
});

test.each([
  ['the family’s own computer', {}, {}],
  ['the other parent’s', { isCoParent: true }, { coParent: true }],
  ['the archive', { archiveMachine: true }, { archiveOnly: true }],
])('every view opens on %s, and its controls lead somewhere', (_, config, relay) => {
  Object.assign(state, sampleFamily(new Date()));
  Object.assign(state.config, config);
  _sync.relay = { paired: true, url: '', account: '', ...relay };
  const lost = new Set<string>();
  for (const { id } of document.querySelectorAll('section.view')) {
    const view = id.slice('view-'.length);
    expect(hasView(view), view).toBe(true);
    switchView(view);
    for (const element of document.querySelectorAll(`#${id} *`))
      for (const { name, value } of element.attributes)
        if (/^data-(do|on-)/.test(name) && !hasAction(value)) lost.add(`${view}: ${value}`);
    for (const { dataset } of document.querySelectorAll<HTMLElement>(`#${id} [data-do="switchView"]`))
      if (!hasView(dataset['view'] ?? '')) lost.add(`${view}: ${dataset['view']}`);
  }
  expect([...lost]).toEqual([]);
});
