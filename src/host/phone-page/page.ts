// The one page that the phone opens. It comes whole in one answer: a phone fetches nothing else from this computer, and
// nothing at all from elsewhere.

const style = `
:root {
  color-scheme: dark;
  --ground: #0a0b0c; --raised: #141518; --sunken: #0e0f11;
  --line: rgba(201, 169, 110, .18); --line-strong: rgba(201, 169, 110, .36);
  --cream: #f3efe7; --text: #cfc6b4; --quiet: #a8a297; --gold: #d8b97a; --ink: #191307; --good: #7fb98a;
  --serif: ui-serif, 'New York', 'Noto Serif', Georgia, serif;
}
* { box-sizing: border-box; margin: 0; }
body {
  max-width: 480px; margin: 0 auto;
  padding: calc(20px + env(safe-area-inset-top)) 20px calc(28px + env(safe-area-inset-bottom));
  background: var(--ground); color: var(--text);
  font: 400 16px/1.5 system-ui, sans-serif; -webkit-text-size-adjust: 100%; -webkit-tap-highlight-color: transparent;
}
button, textarea { font: inherit; color: inherit; }
header { display: flex; align-items: center; gap: 14px; margin-bottom: 20px; }
header svg { width: 44px; height: 44px; flex: none; }
h1 { font: 400 25px/1.1 var(--serif); color: var(--cream); }
header p { font-size: 14px; color: var(--quiet); }
#photo {
  position: relative; display: grid; place-items: center; align-content: center; gap: 8px;
  min-height: 190px; border: 1px dashed var(--line-strong); border-radius: 14px;
  background: var(--sunken); color: var(--quiet); text-align: center; overflow: hidden;
}
#photo svg { width: 34px; height: 34px; color: var(--gold); }
#photo img { width: 100%; max-height: 46vh; object-fit: contain; }
#photo.full { border-style: solid; border-color: var(--line); }
#photo.full span, #photo.full svg { display: none; }
input { position: absolute; opacity: 0; inset: 0; width: 100%; height: 100%; }
fieldset { border: 0; padding: 0; margin-top: 22px; min-width: 0; }
legend, .label { display: block; padding: 0; margin-bottom: 9px; font-size: 14px; color: var(--quiet); }
.chips { display: flex; flex-wrap: wrap; gap: 8px; }
.chips label { position: relative; }
.chips span {
  display: block; min-height: 44px; padding: 9px 17px; border: 1px solid var(--line-strong); border-radius: 22px;
  overflow-wrap: anywhere;
}
.chips input:checked + span { background: rgba(216, 185, 122, .16); border-color: var(--gold); color: var(--cream); }
input:focus-visible + span, input:focus-visible ~ span, button:focus-visible, textarea:focus-visible {
  outline: 2px solid var(--gold); outline-offset: 2px;
}
.words { position: relative; margin-top: 22px; }
textarea {
  display: block; width: 100%; min-height: 132px; padding: 13px 62px 13px 15px; resize: none;
  border: 1px solid var(--line-strong); border-radius: 14px; background: var(--sunken); color: var(--cream);
  font: 400 18px/1.45 var(--serif);
}
textarea::placeholder { color: #8b867d; opacity: 1; }
#mic {
  position: absolute; right: 10px; bottom: 10px; width: 44px; height: 44px; padding: 11px;
  border: 1px solid var(--line-strong); border-radius: 50%; background: var(--raised); color: var(--gold);
}
#mic.on { background: var(--gold); color: var(--ink); }
#mic.pulse { animation: pulse 1.1s ease-out 2; }
@keyframes pulse { from { box-shadow: 0 0 0 0 rgba(216, 185, 122, .55); } to { box-shadow: 0 0 0 16px transparent; } }
#save {
  width: 100%; min-height: 54px; margin-top: 22px; border: 0; border-radius: 14px;
  background: var(--gold); color: var(--ink); font-weight: 600;
}
#save:disabled { opacity: .55; }
footer { display: flex; gap: 9px; margin-top: 18px; font-size: 13px; color: var(--quiet); }
footer::before { content: ''; flex: none; width: 8px; height: 8px; margin-top: 6px; border-radius: 50%; background: var(--good); }
#message {
  position: fixed; left: 16px; right: 16px; top: calc(16px + env(safe-area-inset-top)); max-width: 448px;
  margin: 0 auto; padding: 13px 16px; border: 1px solid var(--line-strong); border-radius: 14px;
  background: #1a1b1f; color: var(--cream); text-align: center; white-space: pre-wrap; overflow-wrap: anywhere;
  opacity: 0; pointer-events: none; transition: opacity .18s;
}
#message.show { opacity: 1; }
@media (prefers-reduced-motion: reduce) { * { animation: none !important; transition: none !important; } }
`;

const kinds = {
  moment: 'Moment',
  milestone: 'Milestone',
  first: 'A first',
  quote: 'Quote',
  drawing: 'Drawing',
  school: 'School',
};

const kindChips = Object.entries(kinds)
  .map(
    ([kind, name]) =>
      `<label><input type="radio" name="kind" value="${kind}"${kind === 'moment' ? ' checked' : ''}><span>${name}</span></label>`,
  )
  .join('\n');

const markup = `
<header>
  <svg viewBox="0 0 44 44" aria-hidden="true"><circle cx="22" cy="22" r="19" fill="none" stroke="#d8b97a" stroke-width="2.5"/><circle cx="22" cy="22" r="6.5" fill="#d8b97a"/></svg>
  <div><h1>Kinhaven</h1><p id="tagline">capture the moment</p></div>
</header>
<form autocomplete="off">
<label id="photo">
  <input type="file" accept="image/*">
  <svg viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="1.5" stroke-linejoin="round" aria-hidden="true"><path d="M3 8.5A1.5 1.5 0 0 1 4.5 7H7.5L9 4.5h6L16.5 7h3A1.5 1.5 0 0 1 21 8.5v9a1.5 1.5 0 0 1-1.5 1.5h-15A1.5 1.5 0 0 1 3 17.5z"/><circle cx="12" cy="12.7" r="3.6"/></svg>
  <span>Add a photo from your phone</span>
</label>
<fieldset><legend>Who?</legend><div class="chips" id="children"></div></fieldset>
<fieldset><legend>What kind of moment?</legend><div class="chips">
${kindChips}
</div></fieldset>
<div class="words">
  <label class="label" for="caption">Add caption or context</label>
  <textarea id="caption" placeholder="Tap the mic and just say what's happening — e.g. Mia found a snail and named him Gary"></textarea>
  <button type="button" id="mic" aria-label="Speak"><svg viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="1.8" stroke-linecap="round" aria-hidden="true"><rect x="9" y="3" width="6" height="11" rx="3"/><path d="M5.5 11.5a6.5 6.5 0 0 0 13 0M12 18v3"/></svg></button>
</div>
<button type="button" id="save">Save to the archive</button>
</form>
<footer>Saved straight to your laptop. Nothing is uploaded to the cloud.</footer>
<div id="message" role="status"></div>
`;

/** Runs on the phone, in whatever browser it has. */
const script = `
const $ = (id) => document.getElementById(id);
const at = (path) => path + '?t=' + token;
const chosen = (name) => (document.querySelector('input[name=' + name + ']:checked') || { value: null }).value;
const caption = $('caption'), mic = $('mic'), save = $('save');
let photo = null;
/** The photo that is being read: a large one takes the phone a while. */
let reading = null;

let hiding;
function say(text) {
  $('message').textContent = text;
  $('message').classList.add('show');
  clearTimeout(hiding);
  hiding = setTimeout(() => $('message').classList.remove('show'), 2800);
}

async function showChildren() {
  try {
    const answer = await fetch(at('/family'));
    if (!answer.ok) throw new Error(answer.status);
    const { family } = await answer.json();
    $('tagline').textContent = 'capture the moment';
    $('children').textContent = family.length ? '' : 'Add a child on your laptop first';
    family.forEach(({ id, name }, index) => {
      const chip = document.createElement('label');
      const input = Object.assign(document.createElement('input'), { type: 'radio', name: 'child', value: id });
      input.checked = index === 0;
      chip.append(input, Object.assign(document.createElement('span'), { textContent: name }));
      $('children').append(chip);
    });
  } catch {
    $('tagline').textContent = 'reconnecting…';
    setTimeout(showChildren, 3000);
  }
}

document.querySelector('input[type=file]').addEventListener('change', ({ target }) => {
  if (!target.files[0]) return;
  const reader = new FileReader();
  const mine = (reading = new Promise((tell) => {
    reader.onloadend = () => tell(!!reader.result);
  }));
  reader.onerror = () => {
    if (reading === mine) reading = null;
    say('That photo could not be read. Please choose it again.');
  };
  reader.onload = () => {
    // Another one was chosen meanwhile.
    if (reading !== mine) return;
    photo = reader.result;
    const old = document.querySelector('#photo img');
    if (old) old.remove();
    $('photo').append(Object.assign(new Image(), { src: photo, alt: 'Your photo' }));
    $('photo').classList.add('full');
    mic.classList.add('pulse');
    setTimeout(() => mic.classList.remove('pulse'), 2200);
    caption.scrollIntoView({ behavior: 'smooth', block: 'center' });
  };
  reader.readAsDataURL(target.files[0]);
});

function ready() {
  save.disabled = false;
  save.textContent = 'Save to the archive';
}

save.addEventListener('click', async () => {
  save.disabled = true;
  save.textContent = 'Saving…';
  // Another photo may be chosen while the first one is still being read.
  for (let read; reading && read !== reading; ) {
    read = reading;
    if (!(await read)) return ready();
  }
  const text = caption.value.trim();
  if (!photo && !text) {
    say('Add a photo or a few words first');
    return ready();
  }
  try {
    const answer = await fetch(at('/capture'), {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ kidId: chosen('child'), type: chosen('kind'), text, photoDataUrl: photo }),
    });
    if (!answer.ok) {
      let why = await answer.text();
      try { why = String(JSON.parse(why).error || ''); } catch {}
      say('Save failed (' + answer.status + ') ' + why.slice(0, 70));
      return ready();
    }
    say('Saved ✓  on your laptop now');
    setTimeout(() => location.reload(), 1200);
  } catch {
    say('Connection lost — is Kinhaven open on your laptop?');
    ready();
  }
});

const Recognition = window.SpeechRecognition || window.webkitSpeechRecognition;
let listening = null;
mic.addEventListener('click', () => {
  if (listening) return listening.stop();
  // Some browsers have it on every page and refuse it on one without https.
  if (!Recognition || !isSecureContext) return say('Voice needs the secure link — wait for the QR to turn green');
  const heard = new Recognition();
  let final = '';
  heard.continuous = true;
  heard.interimResults = true;
  heard.lang = navigator.language;
  heard.onresult = ({ results }) => {
    const words = (isFinal) => Array.from(results).filter((each) => each.isFinal === isFinal).map((each) => each[0].transcript).join('');
    final = words(true);
    caption.value = final + words(false);
  };
  heard.onend = () => {
    if (final.trim()) caption.value = final.trim();
    mic.classList.remove('on');
    listening = null;
  };
  heard.start();
  mic.classList.add('on');
  listening = heard;
});

setInterval(async () => {
  try {
    const { messages } = await (await fetch(at('/poll'))).json();
    for (const { type, text } of messages) if (type === 'confirm') say(text);
  } catch {}
}, 1500);
showChildren();
`;

export function _getMobileHTML(token: string): string {
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1, maximum-scale=1, user-scalable=no, viewport-fit=cover">
<meta name="theme-color" content="#0a0b0c">
<link rel="icon" href="data:,">
<title>Kinhaven</title>
<style>${style}</style>
</head>
<body>
${markup}
<script>
const token = ${JSON.stringify(token)};
${script}
</script>
</body>
</html>
`;
}
