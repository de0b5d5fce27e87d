// Pictures of the running app as a parent of the sample family sees it, without a window:
//
//   node tools/look.mjs /tmp/shots calendar
//   node tools/look.mjs /tmp/shots today shot:today calendar 'click:Add event' type:Title=Swim click:Save wait:Swim
//
// The first word names the folder for the pictures: NAME-1200.png (1200 × 800) and NAME-900.png (900 × 600). Then come steps:
//
//   calendar, folder-f_beach   opens the view of that name (`data-view` in the sidebar)
//   click:Add                  clicks the button, link, field or text; also a selector: click:#nav-today
//   type:Title=Swim            fills the field with that label or placeholder; chooses in a list
//   key:Escape                 presses a key
//   scroll:600                 turns the wheel over the middle of the window
//   wait:500, wait:Saved       so many milliseconds, or until these words show
//   photo:Caption              Hannah's phone takes a picture; the file itself follows within a minute, or after `reload`
//   mail:Subject               a mail arrives
//   shot:NAME                  takes the pictures; `end` is taken after the last step anyway
//
// It is Hannah's computer, which speaks for the family; with --second that of the other parent, with --archive the one that
// keeps the archive, and with --handed-over hers after she has handed the family over to the phones. With --keep FOLDER the
// family lives on there, and the next look at it begins sooner. Each run has its own build, family and ports, so any number
// can run side by side, but only one at a time on a kept family.

import { copyFileSync, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build, buildTool, root } from './build.mjs';

const home = join('dist', `look-${process.pid}`);
const app = join(home, 'app');
process.on('exit', () => rmSync(join(root, home), { recursive: true, force: true }));
try {
  mkdirSync(join(root, home), { recursive: true });
  copyFileSync(join(root, 'package.json'), join(root, home, 'package.json'));
  await build(app);
  const { look } = await import(pathToFileURL(await buildTool('tools/look', app)).href);
  await look(process.argv.slice(2));
} catch (error) {
  console.error(error.message);
  process.exitCode = 1;
}
process.exit();
