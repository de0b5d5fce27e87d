/** A size in words, "1.5 GB" or "740 MB"; even nothing is a megabyte. */
export function fmtBytes(bytes: number): string {
  const gigabyte = 2 ** 30;
  if (bytes > gigabyte) return `${(bytes / gigabyte).toFixed(1)} GB`;
  return `${Math.max(1, Math.round(bytes / 2 ** 20))} MB`;
}
