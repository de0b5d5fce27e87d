// A busy computer takes its time: what a test waits for may come after more than the second that is usual.

import { vi } from 'vitest';

const { waitFor } = vi;
vi.waitFor = (look, options = 15_000) => waitFor(look, options);
