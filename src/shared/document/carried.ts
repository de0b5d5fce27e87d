// Pictures that travel inside their records, and the pages of newsletters. On this computer each lies in a file that is called by
// what it holds, and the record names that: `host/archive/carried`.

/** The digest tells a damaged one, the size what a message grows by. */
const NAME = /[\\/]archive[\\/]carried[\\/]([\da-f]{40}-(\d+)\.\w+)$/;
/** More than the end of any such path, and nothing of a picture that stands in the field itself. */
const END = 100;

/** Whether a field names such a file. Any other file stays on this computer. */
export function isCarried(field: unknown): field is string {
  return nameOfCarried(field) !== '';
}

/** The same in every data folder: records still name the place of one that was copied from elsewhere. */
export function nameOfCarried(field: unknown): string {
  return partsOf(field)?.[1] ?? '';
}

/** In bytes. */
export function sizeOfCarried(path: string): number {
  return Number(partsOf(path)?.[2] ?? 0);
}

/** How many characters a picture has as text, named or not. */
export function lengthOfPicture(photo: string): number {
  const size = sizeOfCarried(photo);
  return size ? Math.ceil(size / 3) * 4 : photo.length - photo.indexOf(',') - 1;
}

function partsOf(field: unknown): RegExpExecArray | null {
  return typeof field === 'string' ? NAME.exec(field.slice(-END)) : null;
}
