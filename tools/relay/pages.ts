// Pages that anybody with their link can open: shared recipes with their photo, and what an invite's link shows.
import { Answer, EVERYBODY, family, json, open, refuse, type Call, type FamilyCall } from './routes';
import { newId, type Page } from './state';

/**
 * A page past its 365 days vanishes from shares and from its link, but its entry stays until it is
 * revoked.
 */
const LIVE_MS = 365 * 24 * 60 * 60 * 1000;

export const pageRoutes = [
  family('POST /v1/share', EVERYBODY, share),
  family('GET /v1/shares', EVERYBODY, shares),
  family('POST /v1/share/revoke', EVERYBODY, revoke),
  open('GET /r/:id', show, { page: true }),
  open('GET /join/:id', showInvite),
];

async function share(call: FamilyCall) {
  const { relay, account } = call;
  const { html, title, photoB64 } = json<{ html: string; title: string; photoB64: string }>(call);
  if (typeof html !== 'string' || !html || typeof title !== 'string' || title.length > 120)
    return refuse(400, 'The page needs its markup and a title of at most 120 characters.');
  // Stored before the page is entered, so a page that can be opened already has its photo.
  const photo = photoB64 ? await relay.store.put(Buffer.from(photoB64, 'base64')) : null;
  const id = newId();
  account.pages.set(id, { html, title, photo, createdAt: relay.now() });
  return { ok: true, url: `${relay.url}/r/${id}` };
}

function shares({ relay, account }: FamilyCall) {
  // A Map keeps the order of insertion, so reversing it puts the newest page first.
  const live = [...account.pages].filter(([, page]) => isLive(page, relay.now())).toReversed();
  return {
    ok: true,
    shares: live.map(([id, { title, createdAt }]) => ({ id, title, createdAt, url: `${relay.url}/r/${id}` })),
    truncated: false,
  };
}

async function revoke(call: FamilyCall) {
  const { id = '' } = json<{ id: string }>(call);
  const page = call.account.pages.get(id) ?? refuse(404, 'That page is no longer published.');
  // The link stops working before the photo is dropped, so no visitor gets a page whose picture
  // has just gone.
  call.account.pages.delete(id);
  await call.relay.store.drop(page.photo);
  return { ok: true };
}

async function show({ relay, path }: Call) {
  // One route serves both: the bare id is the page, the id with ".jpg" its photo. A path of
  // another shape matches nothing and ends in the 404 below.
  const [, id = '', picture] = /^([0-9a-f]{24,40})(\.jpg)?$/.exec(path.id!) ?? [];
  // The visitor carries no token that would name a family, so the pages of every account are
  // searched.
  const page = [...relay.store.state.accounts.values()].map(({ pages }) => pages.get(id)).find(Boolean);
  if (!page || !isLive(page, relay.now()) || (picture && !page.photo))
    return refuse(404, 'This page is gone.');
  if (picture) return new Answer(200, await relay.store.get(page.photo!), { 'content-type': 'image/jpeg' });
  // The placeholders are filled in at each visit, because the id is made only after the markup has
  // come in.
  const url = `${relay.url}/r/${id}`;
  return htmlPage(page.html.replaceAll('__SHARE_URL__', url).replaceAll('__SHARE_PHOTO_URL__', `${url}.jpg`));
}

function showInvite({ relay, path }: Call) {
  // Looking doesn't use up the invite; it only has to exist.
  if (!relay.store.state.invites.has(path.id!))
    return refuse(404, 'This invite has expired or was already used.');
  return htmlPage(
    `<!doctype html><meta charset="utf-8"><title>Kinhaven</title><p>Open Kinhaven on your computer, choose to join a family and paste this page's address.`,
  );
}

/** The markup came from a family, so nothing in it may run here. */
function htmlPage(html: string): Answer {
  // The header stops inline scripts and event handlers as well as loaded ones, while styles and
  // pictures still work.
  return new Answer(200, html, {
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy': "script-src 'none'",
  });
}

function isLive(page: Page, now: number): boolean {
  return page.createdAt + LIVE_MS > now;
}
