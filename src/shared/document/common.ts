/** Who may see a record: both parents, or nobody but this computer. A record without a scope is shared. */
export type Scope = 'shared' | 'private';

/** The two parents. The admin authors on the family's own computer; the co-parent joined by invite. */
export type Role = 'admin' | 'coparent';

/** The sender's role as the relay stamped it on what it delivered; blank where the relay named none. */
export type SenderRole = Role | 'archive' | '';

/** A file on this computer. Every field of this kind has its place in the tables of `files.ts`. */
export type FileField = string & { readonly isFile?: true };

/** Markup, or the path of the file in which it lies apart. */
export type PageField = string & { readonly isPage?: true };

/**
 * A picture: a file path on this computer, a data URL, or a flag (1, true, "1") that says that the bytes are on the
 * relay under the record's own id. `_photoFlag` and `_photoSrc` tell them apart.
 */
export type PhotoField = FileField | 1 | true | null;

/** Points in time are milliseconds since the epoch wherever a field is a number. */
export type Milliseconds = number;

/** `YYYY-MM-DD`, a local calendar day. */
export type DayText = string;

/** `HH:MM`, 24 hours, local time. */
export type TimeText = string;

/** When things happened: to records, by their ids, or to the fields of one, by their names. */
export type Times = { [name: string]: Milliseconds };
