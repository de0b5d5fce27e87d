// Every address, domain and id that belongs to a build of the app rather than to a family. A build sets them here;
// tests and the demo override any of them by name (`KINHAVEN_SETTINGS`, a JSON record).

export interface Settings {
  applicationId: string;
  /** The relay that a new family registers with; blank: a development build, which asks for one. */
  defaultRelay: string;
  /** Where the relay receives the families' mail: `kinhaven-<account>@<inboundMailDomain>`. */
  inboundMailDomain: string;
  /** The domain of the service's own mail and pages. */
  serviceDomain: string;
  /** Serves the pages of shared recipes and lists. */
  shareHost: string;
  webSite: string;
  /** The pages with the full agreement and with what is encrypted. */
  termsOfUse: string;
  privacyPolicy: string;
  supportAddress: string;
  /** How parents get the phone app: by `testflight` while it is in beta, then from the `appstore`. The link may be blank. */
  phoneApp: { mode: 'testflight' | 'appstore'; url: string };
  /** The page that a phone's camera opens from a pairing code; blank: the code holds the app's own link. */
  pairingLandingPage: string;
  /** Where the mail providers that families have take outgoing mail, by the domain of the address. */
  smtpHosts: Record<string, string>;
  /** The program that gives the phone's page a public address. Without a digest for this computer there is none. */
  tunnelTool: {
    /** Its releases lie here, each in a folder of its name. */
    downloads: string;
    release: string;
    /** In hex, by the name of the release's file. */
    sha256: Record<string, string>;
    /** Each tunnel has a name of its own below this domain. */
    domain: string;
  };
  /**
   * The tiny English Whisper model for dictation, in the form that sherpa-onnx loads. Blank: a build that can't take
   * dictation.
   */
  speechModel: { encoder: Download; decoder: Download; tokens: Download };
  /** The service whose export of memories the app fetches for a family. */
  snapchat: {
    /** Its own; a link that leads through it may be asked again for a fresh one. */
    domain: string;
    /** Serves the page of the export, `/v2/download-my-data`; with a port if it has one. */
    accountHost: string;
    /** Where else the window of the export may go: the pages to sign in and the service's own site. */
    pageHosts: string[];
    /** Serves the parts of the export, itself or by a name below it. */
    storageHost: string;
  };
  /** Pages of the services from which families bring their photos and calendars over. Without one no link shows. */
  guides: {
    /** By the service: its own help on getting a copy of one's data, and a video that shows how. */
    photos: Record<string, { official: string; video?: string }>;
    /** Where one exports a calendar, by the service's name. */
    calendars: Record<string, string>;
  };
  /** Where the installed app looks for newer builds of itself. Blank: a build that doesn't. */
  updates: {
    /** The address of the feed; the builds lie beside it. */
    feed: string;
    /** The Ed25519 key that every build is signed with: its public half, as `npm run release` prints it. */
    publicKey: string;
  };
}

/** A file that the app fetches for itself, and the digest (in hex) without which it isn't used. */
export type Download = { url: string; sha256: string };

const none: Download = { url: '', sha256: '' };

export const defaultSettings: Settings = {
  applicationId: 'example.kinhaven.desktop',
  defaultRelay: '',
  inboundMailDomain: 'in.kinhaven.example',
  serviceDomain: 'kinhaven.example',
  shareHost: 'https://share.kinhaven.example',
  webSite: 'https://kinhaven.example',
  termsOfUse: 'https://kinhaven.example/terms',
  privacyPolicy: 'https://kinhaven.example/privacy',
  supportAddress: 'support@kinhaven.example',
  phoneApp: { mode: 'testflight', url: '' },
  pairingLandingPage: '',
  smtpHosts: {
    'gmail.com': 'smtp.gmail.com',
    'googlemail.com': 'smtp.gmail.com',
    'outlook.com': 'smtp-mail.outlook.com',
    'hotmail.com': 'smtp-mail.outlook.com',
    'yahoo.com': 'smtp.mail.yahoo.com',
    'icloud.com': 'smtp.mail.me.com',
    'bigpond.com': 'smtp.telstra.com',
    'bigpond.net.au': 'smtp.telstra.com',
  },
  tunnelTool: {
    downloads: 'https://github.com/cloudflare/cloudflared/releases/download',
    release: '',
    sha256: {},
    domain: 'trycloudflare.com',
  },
  speechModel: { encoder: none, decoder: none, tokens: none },
  snapchat: {
    domain: 'snapchat.com',
    accountHost: 'accounts.snapchat.com',
    pageHosts: ['auth.snapchat.com', 'snapchat.com', 'www.snapchat.com', 'web.snapchat.com'],
    storageHost: 'storage.googleapis.com',
  },
  guides: {
    photos: {
      snapchat: { official: 'https://help.snapchat.com/hc/en-us/articles/7012305371156' },
      google: { official: 'https://support.google.com/accounts/answer/3024190' },
      icloud: { official: 'https://support.apple.com/en-us/102208' },
      facebook: { official: 'https://www.facebook.com/help/212802592074644' },
      instagram: { official: 'https://help.instagram.com/181231772500920' },
    },
    calendars: {
      Cozi: 'https://my.cozi.com',
      'Google Calendar': 'https://calendar.google.com',
      Outlook: 'https://outlook.live.com/calendar',
      'Yahoo Calendar': 'https://calendar.yahoo.com',
      'Proton Calendar': 'https://calendar.proton.me',
      TeamSnap: 'https://go.teamsnap.com',
      FamilyWall: 'https://www.familywall.com',
    },
  },
  updates: { feed: '', publicKey: '' },
};

/** The build's settings with the overrides of a JSON text on top; a text that can't be read changes nothing. */
export function readSettings(overrides: string | undefined): Settings {
  if (!overrides) return defaultSettings;
  try {
    return { ...defaultSettings, ...(JSON.parse(overrides) as Partial<Settings>) };
  } catch {
    return defaultSettings;
  }
}
