export const root: string;
export function build(): Promise<void>;
export function watch(changed: () => void): Promise<() => Promise<unknown>>;
export function buildTool(name: string): Promise<string>;
