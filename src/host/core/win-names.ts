// Names that every file system takes, Windows' own included: the archive travels on drives from one computer to the
// next. Pure text; other forbidden characters of a minted name are cleaned by whoever mints it.

/** A device of Windows: no file may bear one of these names, whatever its extension. */
const RESERVED_STEM = /^(?:con|prn|aux|nul|(?:com|lpt)[0-9¹²³])$/i;
// oxlint-disable-next-line no-control-regex
const FORBIDDEN = /[\u0000-\u001f\u007f<>:"|?*\\/]/g;
/** Begins only where a run begins, so that a long hostile name costs one pass. */
const TRAILING = /(?<![.\s])[.\s]+$/;

/** Names also come out of records that other programs wrote. */
type Name = string | number | boolean | null | undefined;

/** Whether Windows would take a name with this text before its first dot for a device. */
export function isReservedName(name: Name): boolean {
  return RESERVED_STEM.test(stemOf(text(name)).trimEnd());
}

/** A stem without extension, marked with `_` at its end when it names a device. */
export function safeStem(stem: Name): string {
  return isReservedName(stem) ? `${text(stem)}_` : text(stem);
}

/** One segment of a path, a file's or a folder's name, fit to be written on Windows. */
export function safeSegment(segment: Name): string {
  const name = text(segment).replace(FORBIDDEN, '-').replace(TRAILING, '');
  const stem = stemOf(name);
  return (RESERVED_STEM.test(stem) ? `${stem}_${name.slice(stem.length)}` : name) || '_';
}

function stemOf(name: string): string {
  return name.split('.', 1)[0]!;
}

function text(value: Name): string {
  return String(value ?? '');
}
