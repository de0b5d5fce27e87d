// The newsletter's look. Mail programs, printers and the draft in the app all read it.

export const FACE = '"Palatino Linotype", Palatino, "Book Antiqua", P052, Georgia, serif';

/** For the finished page and the draft alike. */
export const ISSUE = `
.issue { table-layout: fixed }
.issue, .issue td { font: 19px/1.45 ${FACE}; color: #2e261b; overflow-wrap: anywhere }
.issue a { color: #7d5716 }
.issue p { margin: 0 }
.issue hr { height: 0; margin: 24px 0 32px; border: 0; border-top: 3px double #c39a45; background: none }
.issue .masthead, .issue .foot { text-align: center }
.issue .word { font-size: 13px; letter-spacing: 0.34em; text-indent: 0.34em; text-transform: uppercase; color: #7d5716 }
.issue h1 { margin: 10px 0 6px; font: 400 66px/1.05 ${FACE}; letter-spacing: -0.015em; text-wrap: balance; color: #2e261b }
.issue .date { font-size: 21px; font-style: italic; color: #665945 }
.issue .left { padding-right: 12px }
.issue .right { padding-left: 12px }
.issue article { display: block; margin-bottom: 38px }
.issue img { display: block; height: auto; margin-bottom: 12px; border: 1px solid #e8dcc3; border-radius: 10px; box-sizing: border-box }
.issue .words { padding-top: 20px; border-top: 1px solid #c39a45; font-size: 23px; line-height: 1.42 }
.issue .label { margin-top: 5px; font: italic 16px/1.4 ${FACE}; letter-spacing: 0; text-transform: none; color: #7d5716 }
.issue .foot { font-size: 16px; color: #665945 }
.issue .foot hr { margin-top: 0; margin-bottom: 26px }
.issue .foot b { font-size: 20px; font-weight: 700; color: #7d5716 }
.issue .reply { margin: 22px auto 26px }
.issue .reply td { padding: 5px 0; text-align: center }
.issue .reply .do { display: block; padding: 11px 26px; border: 1px solid #c39a45; border-radius: 10px; background: #fffdf8; color: #2e261b; text-decoration: none }
.issue .reply .more { font-size: 16px; color: #7d5716 }
.issue .qr { max-width: 62px; margin: 0 auto 12px; border: 0; border-radius: 0 }`;

/**
 * For the finished page alone. No rule stands inside another: some mail programs then drop all of them. On paper the border of
 * the photos needs the pixel beside it.
 */
export const PAGE = `
body { margin: 0; padding: 44px 20px 36px; background: #fbf7ef }
@media screen and (max-width: 759px) {
  .issue, .issue .alone, .issue article img { width: 100% }
}
@media screen and (max-width: 560px) {
  .issue { table-layout: auto }
  .issue .left, .issue .right { display: block; width: 100%; box-sizing: border-box; padding: 0 }
  .issue h1 { font-size: 46px }
}
@media print {
  body { padding: 0 1px; background: #fff }
  .issue, .issue article img { width: 100% }
  .issue article, .issue .foot { break-inside: avoid }
  .issue article img { max-height: 8in; object-fit: contain; object-position: left }
  .issue article { margin-bottom: 26px }
  .issue .foot hr { margin-bottom: 16px }
  .issue .reply, .issue .reply tbody { display: block; margin: 8px 0 14px }
  .issue .reply tr, .issue .reply td { display: inline-block; padding: 0 7px }
  .issue .reply .do { padding: 0; border: 0; background: none; font-size: 16px; color: #7d5716 }
}`;
