import { build } from '../../tools/build.mjs';

/** The running app is tested as it is shipped: bundled once before the first test. */
export default async function setup(): Promise<void> {
  await build();
}
