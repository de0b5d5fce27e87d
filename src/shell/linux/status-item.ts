// The app's icon in the tray of a Linux desktop, with its menu. The desktop draws both and asks for them on the bus.

import type { Tray, TrayOptions } from '../index';
import type { Bus } from './bus';
import type { Variant } from './bus-values';

const WATCHER = 'org.kde.StatusNotifierWatcher';
const ITEM = 'org.kde.StatusNotifierItem';
const MENU = 'com.canonical.dbusmenu';
const MENU_PATH = '/MenuBar';

/** Plain and double density. */
const SIZES = [16, 32];

export async function createStatusItem(
  { icon, tooltip, menu, onDoubleClick }: TrayOptions,
  connect: () => Promise<Bus>,
): Promise<Tray> {
  const pictures = await Promise.all(SIZES.map((size) => pixels(icon, size))).catch(() => []);
  const bus = await connect();

  bus.serve('/StatusNotifierItem', ITEM, {
    methods: { Activate: { run: onDoubleClick }, SecondaryActivate: { run: onDoubleClick } },
    properties: () => ({
      Category: ['s', 'ApplicationStatus'],
      Id: ['s', 'kinhaven'],
      Title: ['s', tooltip],
      Status: ['s', 'Active'],
      IconName: ['s', ''],
      IconPixmap: ['a(iiay)', pictures],
      ToolTip: ['(sa(iiay)ss)', ['', [], tooltip, '']],
      ItemIsMenu: ['b', false],
      Menu: ['o', MENU_PATH],
    }),
  });

  // The entries are numbered from 1; 0 is the menu itself.
  const entries = menu.map((entry): Record<string, Variant> =>
    entry === 'separator'
      ? { type: ['s', 'separator'] }
      : { label: ['s', entry.label.replaceAll('_', '__')] },
  );
  const properties = (id: number): Record<string, Variant> =>
    id === 0 ? { 'children-display': ['s', 'submenu'] } : (entries[id - 1] ?? {});
  const item = (id: number, children: Variant[] = []): unknown[] => [id, properties(id), children];
  const press = (id: number, event: string): void => {
    const entry = menu[id - 1];
    if (event === 'clicked' && entry && entry !== 'separator') entry.run();
  };
  bus.serve(MENU_PATH, MENU, {
    methods: {
      GetLayout: {
        answers: 'u(ia{sv}av)',
        run: (parent: number) => {
          const children = parent === 0 ? menu.map((_, at): Variant => ['(ia{sv}av)', item(at + 1)]) : [];
          return [1, item(parent, children)];
        },
      },
      GetGroupProperties: {
        answers: 'a(ia{sv})',
        run: (ids: number[]) => [
          (ids.length ? ids : menu.map((_, at) => at + 1)).map((id) => [id, properties(id)]),
        ],
      },
      GetProperty: { answers: 'v', run: (id: number, name: string) => [properties(id)[name] ?? ['s', '']] },
      Event: { run: press },
      EventGroup: {
        answers: 'ai',
        run: (events: [number, string][]) => {
          for (const [id, event] of events) press(id, event);
          return [[]];
        },
      },
      AboutToShow: { answers: 'b', run: () => [false] },
      AboutToShowGroup: { answers: 'aiai', run: () => [[], []] },
    },
    properties: () => ({
      Version: ['u', 3],
      Status: ['s', 'normal'],
      TextDirection: ['s', 'ltr'],
      IconThemePath: ['as', []],
    }),
  });

  const name = `${ITEM}-${process.pid}-1`;
  const BUS = 'org.freedesktop.DBus';
  await bus.call(BUS, '/org/freedesktop/DBus', `${BUS}.RequestName`, 'su', name, 0);
  const register = (): Promise<unknown> =>
    bus.call(WATCHER, '/StatusNotifierWatcher', `${WATCHER}.RegisterStatusNotifierItem`, 's', name);
  // The tray may come up after the app, and anew after its panel was started again.
  await bus.listen(`${BUS}.NameOwnerChanged`, (changed, _, owner) => {
    if (changed === WATCHER && owner) register().catch(() => undefined);
  });
  await register().catch(() => undefined);

  return { balloon: () => undefined };
}

/** Width, height, and each point as alpha, red, green, blue. */
async function pixels(icon: string, size: number): Promise<[number, number, Buffer]> {
  const { default: sharp } = await import('sharp');
  const bytes = await sharp(icon).resize(size, size, { kernel: 'mitchell' }).ensureAlpha().raw().toBuffer();
  for (let at = 0; at < bytes.length; at += 4) bytes.writeUInt32BE(rotated(bytes.readUInt32BE(at)), at);
  return [size, size, bytes];
}

const rotated = (rgba: number): number => ((rgba >>> 8) | (rgba << 24)) >>> 0;
