// The words that an error line may say when it leaves this computer: those in which the app, the browser and the system tell
// what went wrong. Add what support misses, but nothing that could be the name of a person, a place or a folder.

export const KNOWN_WORDS: ReadonlySet<string> = new Set(
  `
_machine _secrets A a aborted AbortError about Access access account accurate ack action active Add added
address addresses admin-only adopt adopted after again AggregateError allocation allowed Already already an and
anew Another another answer answered answers anything app appear Archive archive archive's are argument Array
array arrived as aside Ask asked asking asks Assignment at attached attempt authenticate auto-finish auto-press
auto-refresh available avg away back backoff backup bad badge be became been before began begins blob block
broke broken browser buffer busy but by byte bytes calendar call can Can't can't cancelled Cannot cannot Can’t
can’t cap captures carrying catch Catching Caused central CERT_HAS_EXPIRED certificate change changed changes
Check check Choose choose Chrome Chromium chunk circular class Click click clicked Client clip clipboard Clips
clips cloned close closed code column comes complete completed compression computer config configured connect
Connection connection constant constructor Converting cool-down copied copy copyfile Could could couldn’t CRC
cross-device current cut damaged data DataCloneError days declared decrypt defined DELETE delete deleted denied
DEPTH_ZERO_SELF_SIGNED_CERT desktop developers device devices dialog Dictation did didn’t digest dir directory
disconnected disk distance do document documents doesn’t DOMException done Download download downloaded drain
draw dropped dry EACCES each EADDRINUSE EADDRNOTAVAIL EAI_AGAIN earlier EBADF EBUSY ECONNABORTED ECONNREFUSED
ECONNRESET Edge edited EDQUOT EEXIST EFBIG EHOSTUNREACH EINVAL EIO EISDIR ELOOP Email email emails EMFILE empty
ENAMETOOLONG encode EncodingError encrypted end end-of-central-directory ended ENETUNREACH ENFILE ENODEV ENOENT
ENOMEM ENOSPC ENOTDIR ENOTEMPTY ENOTFOUND entries entry entry's EPERM EPIPE EPROTO EROFS Error error established
ETIMEDOUT event events every everything exceeded EXDEV execute exists exit exited expected expects expired
export exports extensible extra extract extraction fail Failed failed false Family family family’s fast features
fetch fetched few field file files final find First first flight Flip flip flipped Folder folder Folders Folding
Following for format forward found Free free fresh from fsync ftruncate full function futime gave GB GET
getaddrinfo given go goes going gone guards had half-read hang has hash header headers health held here hex
history holds host hosts hour html HTTP https i/o icon id ignored illegal image import import-cloud imports in
Inbox inbox incomplete incorrect index inflates initialization input inside Install install installed instead
internet interrupted into Invalid invalid InvalidStateError invite invite-joined is isn’t It it item iterable
its job jobs joined JSON json keep keeping keeps kept key Keychain keychain keyring keystore kill kind Kinhaven
knows laptop large last left length lettersCards limit line Link link linked links list listen listOps lists
lives Loading local locator locked looked loop lost lstat Mac machine made mail mailbox main makes manifest Map
match Maximum meanwhile media mediaId memories memory message method minute mismatch missed Missing missing
mkdir model module moment moments more Morning move Moved moved ms must name namespace NaN need needs
needsConfirm nested Network network NetworkError new newsletters next No no nobody none Not not NotAllowedError
NotFoundError Nothing nothing notice notification-failed Notifications notifications NotSupportedError now null
Number Object object OCR ocr of off off-list ok old on once one Only only open opened opens operation or Out out
outbox outside over overlay overlays own owner pages pair paired part parts pass password past path payload
pending people permission permitted person Phone phone phones photo photos picture pictures pipe plain plaintext
position POST preload premature press pressed presses program progress properties provider’s published
Publishing pull push PUT queue queued QuotaExceededError Range range RangeError re-enabled re-sync reached read
read-only reading reads ready really reason received recipes record records ReferenceError refused
register Relay relay relay's remove removed rename renderer renderer-promise renewed replaced Replacing Request
request Requested requests reservation ResizeObserver resource Response restart restarts restore resume resumed
resumes retry rmdir role roll rolled room root round-trip run runs Save save Saved saved Saving say says scan
scandir Script seconds secrets secure SecurityError seed-request seeded self-signed SELF_SIGNED_CERT_IN_CHAIN
send Sending sends sense Sent sent sentAt server server’s service session Set set Settings settings Shared shed
short shorter should show showed Showing shown Sidebar sign-in signed single site size skipped smaller snap-run
snap-window Snapchat Snapshot snapshot so socket some space span spawn spool stack stalled stamps start stat
state status stay stays stderr still stopped stops store stream String string structure stuck sub-frame such
supported symlink Sync sync sync-meta SyntaxError system tab tabs tail take taken takes tar tell test text than
that The the them then there they This this through thumbnails tiers time timed Timeline timeout TimeoutError
timings TLS to token too tried tries true try turn two type TypeError Uint8Array unable
UNABLE_TO_VERIFY_LEAF_SIGNATURE unavailable Uncaught uncaughtException undefined undelivered undo undone
Unexpected unexpected unhandledRejection Unknown unknown unlink unpacked unpaired unreadable Unsupported
unsupported up update Updater updater Updates upload Uploading uploading uploads URL use used utime UUID valid
value Values variable vault verify version versions video Videos View view Voice voice wait waiting waits want
was way went what when where while window wiped with within without won’t word words would write wrong yet you
Your your ZIP zip zone
`
    .trim()
    .split(/\s+/),
);
