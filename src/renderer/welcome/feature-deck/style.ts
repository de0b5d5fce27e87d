// The look of the feature cards, the same wherever they are shown. Each face is laid out once, at 378 pixels, and then
// drawn at the scale `--khs`, so a small card has the same line breaks as a large one.

/** The card's 380 pixels less its border. */
export const FACE_W = 378;

export const CSS = `
.fcard, .fcard * { box-sizing: border-box; margin: 0; }
.fcard {
  position: relative; width: 380px; max-width: 100%; aspect-ratio: 9 / 16; isolation: isolate; overflow: hidden;
  border: 1px solid rgba(201, 169, 110, .22); border-radius: 26px;
  background:
    radial-gradient(70% 34% at 50% -4%, rgba(201, 169, 110, .15), transparent),
    radial-gradient(60% 34% at 108% 104%, rgba(201, 169, 110, .1), transparent),
    linear-gradient(#16171a, #0a0b0c 46%, #08090a);
  box-shadow: 0 24px 60px rgba(0, 0, 0, .5);
  font-family: var(--sans, system-ui, sans-serif);
}
.fcard::before {
  content: ''; position: absolute; inset: 0 0 auto; height: 2px; z-index: 1; opacity: .85;
  background: linear-gradient(90deg, transparent, var(--gold) 50%, transparent);
}
.fcard .face {
  position: absolute; left: 0; top: 0; width: ${FACE_W}px; height: ${(380 * 16) / 9 - 2}px;
  display: flex; flex-direction: column; padding: 30px 28px 24px;
  transform: scale(var(--khs, 1)); transform-origin: 0 0;
}
.fcard.khfit .face { transition: opacity .26s ease, transform .26s ease; }
.fcard .back, .fcard.flipped .front { opacity: 0; pointer-events: none; }
.fcard .back { transform: translateY(8px) scale(var(--khs, 1)); }
.fcard.flipped .front { transform: translateY(-8px) scale(var(--khs, 1)); }
.fcard.flipped .back { opacity: 1; pointer-events: auto; transform: scale(var(--khs, 1)); }

.fcard .mast { flex: none; display: flex; align-items: center; gap: 9px; white-space: nowrap; }
.fcard .mark { position: relative; width: 22px; height: 22px; border: 1.8px solid var(--gold); border-radius: 50%; }
.fcard .mark::after { content: ''; position: absolute; inset: 5px; border-radius: 50%; background: var(--gold); }
.fcard .word { font: 400 16px/1 var(--serif, Georgia, serif); letter-spacing: .055em; color: var(--gold); }
.fcard .kick {
  margin-left: auto; font-size: 9.5px; line-height: 1; letter-spacing: .22em; margin-right: -.22em;
  text-transform: uppercase; color: rgba(201, 169, 110, .72);
}

.fcard .art { flex: 1 1 0; min-height: 0; display: flex; justify-content: center; align-items: flex-end; }
.fcard .art > svg { flex: none; width: 104%; max-height: 100%; }
.fcard .copy { position: relative; z-index: 1; flex: none; }
.fcard .copy h3 {
  font: 400 31px/1.12 var(--serif, Georgia, serif); color: #f3efe7; text-wrap: initial;
  /* A narrower cut than small type gets, so that every line fits, also on a card that is drawn small. */
  font-variation-settings: 'opsz' 72; letter-spacing: -.015em;
}
.fcard .copy h3 em { font-style: normal; color: var(--gold); }
.fcard .rule { width: 34px; height: 2px; margin: 15px 0 13px; background: var(--gold); opacity: .55; }
.fcard .copy p { max-width: 31ch; font-size: 14.5px; line-height: 1.62; color: #a8a297; }
.fcard .learn {
  align-self: flex-start; flex: none; margin-top: 13px; padding: 0; border: 0; background: none; cursor: pointer;
  font: inherit; font-size: 13px; line-height: 1.5; color: var(--gold);
}
.fcard .learn:hover { color: #e6d3ab; }
.fcard .foot {
  flex: none; display: flex; align-items: center; gap: 12px; margin-top: 20px; padding-top: 16px;
  border-top: 1px solid rgba(201, 169, 110, .16); font-size: 12.5px; line-height: 1.5; color: #cfc6b4;
}
.fcard .foot small { display: block; font-size: 10.5px; color: #7a766d; }
.fcard .fqr { width: 52px; height: 52px; flex: none; padding: 4px; border-radius: 8px; background: #fff; }
.fcard .fqr > * { display: block; width: 100% !important; height: 100% !important; image-rendering: pixelated; }

.fcard .steps { flex: 1 1 0; min-height: 0; overflow: hidden; display: flex; flex-direction: column; justify-content: center; }
.fcard .steps h3 { flex: none; margin-bottom: 5px; font: 400 23px/1.18 var(--serif, Georgia, serif); color: #f3efe7; }
.fcard .steps p { flex: none; font-size: 12.5px; color: #7f7b72; }
.fcard .steps ol { flex: none; display: grid; gap: 19px; margin-top: 22px; padding: 0; list-style: none; counter-reset: step; }
.fcard .steps li {
  counter-increment: step; display: grid; grid-template-columns: 24px 1fr; gap: 12px;
  font-size: 14.5px; line-height: 1.52; color: #b9b3a8;
}
.fcard .steps li::before {
  content: counter(step); display: grid; place-items: center; width: 24px; height: 24px; border-radius: 50%;
  border: 1px solid rgba(201, 169, 110, .5); font: 400 12px/1 var(--serif, Georgia, serif); color: var(--gold);
}
.fcard .steps b { font-weight: 400; color: #f3efe7; }

.fcard .art.sheet { align-items: stretch; padding: 10px 0 6px; }
.fcard .slot { flex: 1; min-width: 0; display: flex; justify-content: center; }
.fcard .clip {
  position: relative; height: 100%; aspect-ratio: .78; max-width: 94%; overflow: hidden; border-radius: 12px;
  background: #faf7f1; box-shadow: 0 18px 40px rgba(0, 0, 0, .5), 0 0 0 1px rgba(201, 169, 110, .3);
}
.fcard .clip::after {
  content: ''; position: absolute; inset: 66% 0 0; pointer-events: none;
  background: linear-gradient(rgba(250, 247, 241, 0), rgba(250, 247, 241, .72) 58%, rgba(250, 247, 241, .97));
  box-shadow: inset 0 0 0 1px rgba(255, 255, 255, .5);
}
.fcard .khsheet { display: block; border: 0; background: #faf7f1; transform-origin: 0 0; }

.fcard .art.shot { align-items: stretch; padding-top: 8px; }
.fcard .device {
  height: 100%; overflow: hidden; background: #0a0b0c; border: 5px solid #1b1c1f;
  box-shadow: 0 18px 40px rgba(0, 0, 0, .5), 0 0 0 1px rgba(201, 169, 110, .3);
}
.fcard .device img { display: block; width: 100%; }
.fcard .device.phone {
  width: 196px; border-color: #2b2a26; border-bottom: 0; border-radius: 30px 30px 0 0; box-shadow: none;
  mask: linear-gradient(#000 70%, transparent);
}
.fcard .device.tablet { aspect-ratio: 2064 / 2752; max-width: 100%; border-radius: 16px; }
.fcard .device.tablet img { height: 100%; object-fit: cover; object-position: top; }
@media (prefers-reduced-motion: reduce) { .fcard .face { transition: none !important; } }
`;
