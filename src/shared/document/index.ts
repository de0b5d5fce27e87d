// The family's records. They come from disk, phones and other computers, so nearly every field is optional.

export type * from './calendar';
export type * from './common';
export type * from './config';
export type * from './document';
export type * from './family';
export type * from './folder';
export type * from './inbox';
export type * from './letters';
export type * from './lists';
export type * from './memory';
export type * from './moment';
export type * from './newsletter';
export type * from './ops';
export type * from './person';
