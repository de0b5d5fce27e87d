// The words that an error line may say when it leaves this computer: those in which the app, the browser and the system tell
// what went wrong. They needn't be complete: what stands around a "…" is enough to find the message in the code. Add what
// support misses, but nothing that could be the name of a person, a place or a folder.

export const KNOWN_WORDS: ReadonlySet<string> = new Set(
  `
_machine _secrets a A ABANDONED aborted AbortError about access Access account accurate ack action active Add
added address addresses admin-only adopt adopted after again AggregateError allocation allowed already Already an
and anew another Another answer answered answers any anything app appear archive Archive archive's are argument
array Array arrived as aside Ask asked asking asks Assignment at attached attempt authenticate auto-finish
auto-press auto-refresh available avg away back backoff backup bad BAD_DIGEST BAD_LOCAL BAD_NAMESPACE BAD_URL
BAD_ZIP64 badge be became been before began begins Binary blob block briefing bring broke broken browser buffer
bus busy but by byte bytes calendar call can can't Can't can’t Can’t cancelled cannot Cannot cap captures
carrying catch Catching Caused CD_COUNT CD_TOO_LARGE central CERT_HAS_EXPIRED certificate change changed changes
check Check choose Choose Chrome Chromium chunk circular class click Click clicked Client clip clipboard clips
Clips cloned close closed code column comes complete completed compression computer config configured connect
connection Connection constant constructor Converting cool-down copied copy copyfile could Could couldn’t crashed CRC
CRC_MISMATCH cross-device current cut damaged data DataCloneError days declared decrypt deeply defined delete
DELETE deleted denied DEPTH_ZERO_SELF_SIGNED_CERT desktop dev developers device devices dialog dictation
Dictation did didn’t digest dir directory disagree disconnected disk distance do document documents doesn’t
DOMException done download Download downloaded drain draw dropped DROPPED dry e-mail EACCES each EADDRINUSE
EADDRNOTAVAIL EAI_AGAIN earlier Earlier EBADF EBUSY ECONNABORTED ECONNREFUSED ECONNRESET Edge edited EDQUOT
EEXIST EFBIG EHOSTUNREACH EINVAL EIO EISDIR ELOOP email Email emails EMFILE empty ENAMETOOLONG encode
EncodingError encrypted ENCRYPTED end end-of-central-directory ended ENETUNREACH ENFILE ENODEV ENOENT ENOMEM
ENOSPC ENOTDIR ENOTEMPTY ENOTFOUND entries entry ENTRY_STATE entry's EPERM EPIPE EPROTO EROFS error Error
established ETIMEDOUT event events every everything exceeded EXDEV execute exists exit exited expected expects
expired expired-link export exports extensible extra extract extraction fail failed Failed false family Family
family’s fast features feed fetch fetched few field file files final find first First flight flip Flip flipped
folder Folder Folders Folding Following for format forward found free Free fresh from fsync ftruncate full
function futime gave GB GET getaddrinfo given go goes going gone Google growing guards had half-read hand hang
has hash header headers health held help here hex history holds host hosts hour html HTTP https i/o icon id
ignored illegal image import import-cloud imports in inbox Inbox incomplete incorrect index inflates
initialization input inside install Install installed instead internet interrupted into invalid Invalid
InvalidStateError invite invite-joined is IS_DIR isn’t it It item iterable its job jobs joined json JSON keep
keeping keeps kept key keychain Keychain keyring keystore kill kind Kinhaven KINHAVEN_SMOKE Kinhaven’s knows
laptop large last leads left length lettersCards limit line link Link linked links linux list listen listOps
lists lives loaded Loading local locator locked long looked loop lost lstat machine made mail mailbox main makers makes
manifest Map match Maximum meanwhile media mediaId memories memory message method Microsoft middle minute
mismatch missed missing Missing mkdir model module moment moments more Morning move moved Moved ms must name
namespace NaN need needs needsConfirm nested network Network NetworkError new newsletters next no No NO_SESSION
nobody Nobody none not Not NOT_ZIP NotAllowedError NotFoundError nothing Nothing notice notification-failed
notifications Notifications NotSupportedError now null Number object Object ocr OCR of off off-list ok old on
once one only Only open opened opens operation or other out Out outbox outside over overlay overlays own owner
pages pair paired part parts pass password past path payload pending people permission permitted person phone
Phone phones photo photos picture pictures pipe plain plaintext Please points position POST power preload
premature press pressed presses program progress properties provider’s published Publishing pull push PUT queue
queued QuotaExceededError range Range RangeError re-enabled re-sync reached read read-only reading reads ready
really reason received recipes record records ReferenceError refused register relay Relay relay's remove removed
rename renderer renderer-promise renewed replaced Replacing request Request Requested requests reservation
ResizeObserver resource Response restart Restart restarts restore resume resumed resumes retry rmdir role roll
rolled room root round-trip run runs save Save saved Saved Saving say says scan scandir Script seconds secrets
secure SecurityError seed-request seeded SELF_SIGNED_CERT_IN_CHAIN self-signed send Sending sends sense sent Sent
sentAt server server’s service session set Set settings Settings SHA-256 Shared shed short shorter should show
showed Showing shown shows Sidebar sign-in signed signs single site size SIZE_MISMATCH skipped smaller snap-run
snap-window Snapchat snapshot Snapshot so socket some space span spawn spool SR_STOPPED stack stalled STALLED
stamps start started stat state status stay stays stderr still stitch STITCH_BAD stopped stops store stream
string String structure stuck sub-frame such supported symlink sync Sync sync-meta SyntaxError system tab tabs
tail take taken takes tar tell test text than that That the The their them then there There These they this This
through thumbnails tiers time timed Timeline timeout TimeoutError timings TLS to token too tray tried tries trim
true TRUNCATED try turn two Two type TypeError Uint8Array unable UNABLE_TO_VERIFY_LEAF_SIGNATURE unavailable
Uncaught uncaughtException undefined undelivered undo undone unexpected Unexpected unhandledRejection unknown
Unknown unlink unpacked unpaired unreadable UNSKIPPABLE unsupported Unsupported UNSUPPORTED_METHOD up update
updater Updater Updates upload uploading Uploading uploads URL use used uses utime UUID valid value Values
variable vault VAULT_LOCKED verify version versions video Videos view View voice Voice wait waiting waits want
was way went what What when where while window wiped with within without won’t word words workspace would write
written wrong yet you your Your zenity zip ZIP ZIP_RANGE ZIP64 zone
`
    .trim()
    .split(/\s+/),
);
