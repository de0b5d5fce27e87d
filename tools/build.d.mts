export const root: string;
export function build(outdir?: string): Promise<void>;
export function watch(changed: () => void): Promise<() => Promise<unknown>>;
export function buildTool(name: string, outdir?: string): Promise<string>;
