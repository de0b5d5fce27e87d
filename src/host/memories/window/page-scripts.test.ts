import { Window } from 'happy-dom';
import { expect, test } from 'vitest';
import { pageScripts } from './page-scripts';

const HOST = 'accounts.snaps.example';
const scripts = pageScripts(HOST);
const ONE = 'mydata~1767225600000.zip';
const TWO = 'mydata~1767225600000-2.zip';

function onPage(html: string, address = `https://${HOST}/v2/download-my-data`) {
  const window = new Window({
    url: address,
    settings: { enableJavaScriptEvaluation: true, suppressInsecureJavaScriptEnvironmentWarning: true },
  });
  window.document.body.innerHTML = html;
  return { run: (script: string | null): unknown => window.eval(script!), document: window.document };
}

const row = (name: string, more = ''): string =>
  `<li><b>${name}</b> ${more}<div><div><button> Download </button></div></div></li>`;

test.each([
  ['another host', '<input type="password">', { state: 'off-host' }, 'https://auth.snaps.example/login'],
  [
    'a check in a frame',
    '<input type="password"><iframe title="Captcha"></iframe>',
    { state: 'challenge', isAsked: true },
  ],
  ['a check in words', `<p>Verify you are HUMAN</p>`, { state: 'challenge', isAsked: true }],
  ['no files', `<p>Protected by a captcha</p>`, { state: 'challenge', isAsked: false }],
  ['a password field', `${row(ONE)}<input type="password">`, { state: 'signed-out' }],
  ['a page to sign in', row(ONE), { state: 'signed-out' }, `https://${HOST}/v2/Log-In`],
  ['a folded list', '<a role="button">see  exports</a><iframe title="captcha">', { state: 'collapsed' }],
  ['nothing known', '<button>Download all</button>', { state: 'unknown' }],
  [
    'rows',
    `<button>Download</button><div>${row(ONE, '2.1 GB of 4 GB')}${row(TWO, 'some')}${row(ONE, '3 bytes')}</div>
     <div>${ONE} ${TWO} <a>Download</a></div><p>${TWO}<i><i><i><i><i><a>Download</a></i></i></i></i></i></p>
     <footer>Protected by a captcha</footer>`,
    {
      state: 'rows',
      rows: [
        { name: ONE, sizeText: '2.1 GB', index: 1 },
        { name: TWO, sizeText: null, index: 2 },
      ],
    },
  ],
])('the page is read as what it shows: %s', (_, html, shown, address?: string) => {
  expect(onPage(html, address).run(scripts.LIST)).toEqual(shown);
});

test('only the "Download" of the named part is pressed, by three scripts that can hold nothing else', () => {
  const { run, document } = onPage(`${row(ONE)}${row(TWO)}<button>See exports</button>`);
  const pressed: string[] = [];
  document.addEventListener('click', ({ target }) => {
    pressed.push((target as unknown as Element).closest('li, button')!.parentElement!.textContent!);
  });
  expect(run(scripts.pressScript(1, TWO, 'click'))).toEqual({ ok: true });
  expect(pressed).toHaveLength(1);
  expect(run(scripts.pressScript(1, TWO, 'locate'))).toMatchObject({ ok: true, x: 0, y: 0 });
  expect(run(scripts.pressScript(0, TWO, 'click'))).toEqual({ ok: false, why: 'no-row' });
  expect(run(scripts.pressScript(7, TWO, 'click'))).toEqual({ ok: false, why: 'no-row' });
  expect(run(scripts.EXPAND)).toEqual({ ok: true });
  expect(pressed).toHaveLength(2);

  expect(scripts.pressScript(1000, TWO, 'click')).toBeNull();
  expect(scripts.pressScript(1, `${TWO}");alert("1`, 'click')).toBeNull();
  const press = scripts.pressScript(1, TWO, 'click')!;
  expect([scripts.LIST, scripts.EXPAND, press].map(scripts.isPinned)).toEqual([true, true, true]);
  const others = [
    `${scripts.LIST};1`,
    `${press}(1)`,
    press.replace(TWO, 'x.zip'),
    press.replace('(1,', '(alert(),'),
  ];
  expect(others.map(scripts.isPinned)).toEqual([false, false, false, false]);
});
