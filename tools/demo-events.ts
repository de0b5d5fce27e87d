// What happens to the sample family while somebody watches.

import type { Phone } from './phone';
import type { LocalRelay } from './relay/server';
import { pick, randomFrom, samplePhoto } from './sample-photos';
import { moments } from './sample-texts';

const WEEK = 7 * 24 * 60 * 60 * 1000;

/** The phone takes a picture and sends it, with a caption of the family's own when no other is given. */
export async function takePhoto(phone: Phone, caption = ''): Promise<void> {
  const seed = Date.now();
  const taken = moments.filter(({ photo, clip }) => photo && !clip);
  const { who, photo, text } = pick(randomFrom(seed), taken);
  const bytes = await samplePhoto(photo!, seed, { width: 1200, height: 900 });
  await phone.addMoment({ kidId: who && `k-${who}`, text: caption || text }, { photo: bytes });
}

/** The school writes to the family. */
export async function receiveMail(relay: LocalRelay, subject = ''): Promise<void> {
  const day = new Date(Date.now() + WEEK).toLocaleDateString('en-AU', {
    weekday: 'long',
    day: 'numeric',
    month: 'long',
  });
  await relay.receive({
    from: 'office@hillview-primary.example',
    name: 'Hillview Primary School',
    subject: subject || 'Class photos',
    text: `Dear families,\n\nthe photographer comes on ${day} at 9:30 am. Please send your child in full uniform.\n\nHillview Primary School`,
    trusted: true,
  });
}
