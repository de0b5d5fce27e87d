// A birthday card with a moment that the person was part of.

import { escHtml } from '../../shared/escape';
import { toast } from '../core/basics';
import { _photoSrc } from '../core/outbox';
import { wordsOf } from '../moments/moment';
import { isPicture } from '../moments/picture';
import { nextBirthday, personDob } from '../people/birthdays';
import { eventsWithPerson, personById } from '../people/contacts';
import { familyLabel } from '../people/family-label';
import { readable } from '../photo-editor/canvas';
import { mayLeave } from '../sharing/push-set';
import { codeFor } from './build';
import { FACE } from './page-styles';
import { shareUrl } from './referral-code';
import { openShare } from './share';

const HALF_A_YEAR = 182;

const STYLES = `
body { margin: 0; padding: 44px 40px 36px; background: #fbf0dc; font: 21px/1.45 ${FACE}; color: #2e261b; text-align: center }
.sign { font-size: 74px; line-height: 1.1 }
h1 { margin: 14px 0 8px; font-size: 56px; font-weight: 400; line-height: 1.08; text-wrap: balance }
p { margin: 0 }
.sub { color: #74501a }
.picture { display: block; width: 100%; margin: 30px 0 24px; border-radius: 16px }
.says { font-size: 26px; font-style: italic; text-wrap: balance }
footer { display: flex; align-items: center; justify-content: center; gap: 16px; margin-top: 32px; padding-top: 24px; border-top: 3px double #c39a45; font-size: 16px; text-align: left; color: #665945 }`;

export async function birthdayMemory(personId: string): Promise<void> {
  const person = personById(personId);
  if (!person) return;
  const { name = '' } = person;
  const from = familyLabel();
  const moment = eventsWithPerson(personId).find(
    (each) => isPicture(_photoSrc(each.photo)) && mayLeave(each, 'anyone'),
  );
  const photo = moment ? await readable(_photoSrc(moment.photo)).catch(() => '') : '';
  const { turning = 0, days = 0 } = nextBirthday(personDob(person)) ?? {};
  // A card that is late belongs to the last birthday.
  const age = days > HALF_A_YEAR ? turning - 1 : turning;
  const words = moment && wordsOf(moment);
  const qr = await codeFor(shareUrl());
  openShare({
    html: `<!doctype html>
<html lang="en-AU">
<head>
<meta charset="utf-8">
<title>Happy Birthday, ${escHtml(name)}!</title>
<style>${STYLES}
</style>
</head>
<body>
<div class="sign">🎂</div>
<h1>Happy Birthday, ${escHtml(name)}!</h1>
<p class="sub">${age ? `${age} today · ` : ''}with love from ${escHtml(from)}</p>
${photo && `<img class="picture" src="${escHtml(photo)}" alt="">`}
${words ? `<p class="says">"${escHtml(words)}"</p>` : ''}
<footer>${qr && `<img src="${escHtml(qr)}" width="62" height="62" alt="">`}<div>Made with ❤️ in <b>Kinhaven</b><br>the private family memory keeper</div></footer>
</body>
</html>`,
    name: `happy-birthday-${name.toLowerCase().replace(/[^a-z0-9]+/g, '-') || 'friend'}`,
    caption: `Happy birthday ${name}! 🎂 ${moment ? 'A little memory' : 'With love'} from ${from}.`,
    subject: `Happy birthday ${name}! 🎂`,
    to: personId,
    momentId: moment?.id,
  });
  toast(
    moment
      ? 'Made a birthday card from a moment they were in 🎂'
      : "No tagged photos of them yet — here's a warm card anyway 🎂",
  );
}
