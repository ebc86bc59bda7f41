/** What stands in the place of a secret. No rule takes it for a value, so masking a masked text changes nothing. */
export const HIDDEN = '[hidden secret]'

/**
 * What stands in the place of a secret file's diff.
 * @public
 */
export const HIDDEN_FILE = '(contents hidden: this file can hold secrets)'

const ENV_TEMPLATE = /^\.env(?:\..+)?\.(?:example|sample|template|dist)$/i

const SECRET_FILES = anyOf(
  'i',
  /^\.env(?:\..*)?$/,
  /^\.envrc$/,
  /\.(?:pem|key|p12|pfx|jks|keystore|ppk|asc|gpg)$/,
  /^id_(?:rsa|dsa|ecdsa|ed25519)(?:\..*)?$/,
  /^\.(?:npmrc|pypirc|netrc|git-credentials|pgpass|htpasswd)$/,
  // Data only: a source module of that name handles secrets in code, and is reviewed like any other.
  /^(?:secrets?|credentials)(?:\.[\w-]+)*\.(?:json|ya?ml|toml|ini|env|txt|conf|cfg|properties|xml|enc)$/,
  /^credentials$/,
  /\.tfvars(?:\.json)?$/,
)

// All repetitions that could begin again at every character of a long line have an upper limit: the engine answers nobody
// while it masks a text, and the text may be anybody's.

const KEY_BEGIN = /-----BEGIN [A-Z\d ]*PRIVATE KEY(?: BLOCK)?-----/
const KEY_END = /-----END [A-Z\d ]*PRIVATE KEY(?: BLOCK)?-----/
// What may stand before the text of a line: a diff sign, and its number as prompts write it ("+   12 | ", "- (12)| ", "12: ").
const LINE_HEAD = /[+\- ]?[ \t]{0,100}(?:(?:\d{1,9}|\(\d{0,9}\)) {0,2}[|:]?[ \t]{0,100})?/
// Of a key that was cut off before its end, as in a long diff: some formats have headers and an empty line above the body.
const KEY_HEADERS = new RegExp(
  `(?:\\r?\\n${LINE_HEAD.source}[A-Za-z][\\w-]*: .*){0,20}(?:\\r?\\n${LINE_HEAD.source}(?=\\r?\\n))?`,
)
const KEY_LINES = new RegExp(`(?:\\r?\\n${LINE_HEAD.source}[A-Za-z\\d+/=]{16,}(?=\\r?\\n|$))+`)
const PRIVATE_KEY = new RegExp(
  `${KEY_BEGIN.source}(?:[^]{0,20000}?${KEY_END.source}|${KEY_HEADERS.source}${KEY_LINES.source})?`,
  'g',
)

// The end of one whose beginning stands above the lines that were taken out of a file.
const KEY_LINE = new RegExp(`^${LINE_HEAD.source}[A-Za-z\\d+/=]{4,}\\r?$`)

/** Keys that open something real, in the formats that their makers document. */
const LIVE = [
  // AWS
  /\b(?:AKIA|ASIA|AGPA|AIDA|AROA|ANPA)[A-Z\d]{16}\b/,
  // GitHub, GitLab
  /\bgh[pousr]_[A-Za-z\d]{30,}/,
  /\bgithub_pat_\w{22,}/,
  /\bglpat-[\w-]{20,}/,
  // OpenAI, Anthropic, OpenRouter
  /\bsk-[\w-]{20,}/,
  // Stripe
  /\b[sr]k_live_[A-Za-z\d]{16,}/,
  /\bwhsec_[A-Za-z\d]{20,}/,
  // Slack
  /\bxox[abposr]-[A-Za-z\d-]{10,}/,
  /hooks\.slack\.com\/services\/[A-Za-z\d/]+/,
  // Supabase
  /\bsbp_[\da-f]{40}\b/,
  /sb_secret_[\w-]{20,}/,
  // Google
  /\bAIza[\w-]{35}(?!\w)/,
  /GOCSPX-[\w-]{20,}/,
]
const STRIPE_TEST_KEY = /\b[sr]k_test_[A-Za-z\d]{16,}/
const GOOGLE_ACCESS_TOKEN = /ya29\.[\w-]{20,}/
const JSON_WEB_TOKEN = /eyJ[\w-]{8,2000}\.eyJ[\w-]{8,}\.[\w-]{8,}/

const LIVE_KEY = anyOf('', KEY_BEGIN, ...LIVE)
const KNOWN_FORMAT = anyOf('g', ...LIVE, STRIPE_TEST_KEY, GOOGLE_ACCESS_TOKEN, JSON_WEB_TOKEN)

const AUTHORIZATION = /\b((?:Bearer|Basic|Token)[ \t]+)([\w.~+/=-]{16,})/g

const PASSWORD_IN_URL = /([a-z\d+.-]:\/\/[^\s:@/"'`]*:)([^\s@/"'`]+)(?=@)/gi
/** The dummy passwords that documentation writes into an address. */
const DOC_PASSWORD = /^(?:pass|password|secret|pwd|xyz|abc|123|[a-z])$/i

const KEY_NAME =
  /(?:[a-z_][\w.-]{0,100}?)?(?:secret|token|password|passwd|pwd|(?:api|private|access|auth|signing)[_-]?key|credential)[\w-]{0,100}/
const QUOTED_VALUE = new RegExp(
  `((["']?)\\b(${KEY_NAME.source})\\2[ \\t]*(?:=>|[=:])[ \\t]*(["'\`]))([^"'\`\\r\\n]*)(?=\\4)`,
  'gi',
)
const UPPER_CASE_NAME =
  /(?:[A-Z][A-Z\d_]{0,100})?(?:SECRET|TOKEN|PASSWORD|PASSWD|PWD|(?:API|PRIVATE|ACCESS)_?KEY|CREDENTIAL)[A-Z\d_]{0,100}/
const UNQUOTED_VALUE = new RegExp(`\\b((${UPPER_CASE_NAME.source})[ \\t]*=[ \\t]*)([^\\s"'\`#]+)`, 'g')
/** The ends of names that tell of a secret without holding it. */
const DESCRIBES =
  /(?:type|name|prefix|suffix|url|uri|endpoint|path|header|field|param|label|format|length|count|ttl|id|expir\w*)$/i

/** Values that only stand in for a secret. */
const PLACEHOLDER = anyOf(
  'i',
  /^\$\{?[\w.:-]+\}?$/,
  /^<.*>$/,
  /^%(?:\(\w+\)s?|\w*)$/,
  /^\{\{.*\}\}$/,
  /^(?:x+|\*+|\.+)$/,
  /your[_-]|changeme|example|placeholder|redacted|dummy/,
)
/** Words joined as in a name or a path to something. */
const JOINED_WORDS = /^[a-z]+\d?(?:[-_.:/]+[a-z]+\d?)*$/i
/** An expression that reads a value from elsewhere. */
const DOTTED_NAMES = /^[a-z_$][\w$]*(?:\.[a-z_$][\w$]*)+$/i

/** Whether the file can hold credentials, so that its contents never leave the machine. Only its name counts. */
export function isSecretFile(path: string): boolean {
  const name = path.slice(path.lastIndexOf('/') + 1)
  return SECRET_FILES.test(name) && !ENV_TEMPLATE.test(name)
}

/** The text with `HIDDEN` in place of all that is recognisably a secret. */
export function hideSecrets(text: string): string {
  return withoutKeyEnds(text.replace(PRIVATE_KEY, HIDDEN))
    .replace(KNOWN_FORMAT, HIDDEN)
    .replace(AUTHORIZATION, (all, before, value) => (looksLikeSecret(value) ? before + HIDDEN : all))
    .replace(PASSWORD_IN_URL, (all, before, value) =>
      DOC_PASSWORD.test(value) || PLACEHOLDER.test(value) ? all : before + HIDDEN,
    )
    .replace(QUOTED_VALUE, (all, before, _nameQuote, name, _quote, value) =>
      looksLikeSecret(value) && !DESCRIBES.test(name) ? before + HIDDEN : all,
    )
    .replace(UNQUOTED_VALUE, (all, before, name, value) =>
      looksLikeSecret(value) && !DOTTED_NAMES.test(value) && !DESCRIBES.test(name) ? before + HIDDEN : all,
    )
}

/** The same with every line in its place: a hidden one that took several leaves their line breaks. */
export const hideInPlace = (text: string): string =>
  hideSecrets(text.replace(PRIVATE_KEY, (key) => HIDDEN + '\n'.repeat(key.split('\n').length - 1)))

function withoutKeyEnds(text: string): string {
  if (!KEY_END.test(text)) return text
  const lines = text.split('\n')
  for (const [end, line] of lines.entries()) {
    if (!KEY_END.test(line)) continue
    for (let at = end - 1; at >= 0 && KEY_LINE.test(lines[at]!); at--) {
      lines[at] = lines[at]!.replace(/[^+\-\s].*/, HIDDEN)
    }
  }
  return lines.join('\n')
}

/**
 * The text's first `length` characters with its secrets hidden. Never cut a text that is masked later: of a secret at the cut,
 * a piece would stay that no longer looks like one.
 */
export const safeStart = (text: string, length: number): string => hideSecrets(text).slice(0, length)

/** What kind of credential in a known format the line holds: a live one, or one for tests only. */
export function secretOn(line: string): 'live' | 'test' | undefined {
  if (LIVE_KEY.test(line)) return 'live'
  return STRIPE_TEST_KEY.test(line) ? 'test' : undefined
}

/** What ends the private key that begins on this line, if one does. */
export function endOfKey(line: string): string | undefined {
  return KEY_BEGIN.exec(line)?.[0].replace('BEGIN', 'END')
}

/** Whether a literal reads like a key, not like words. */
function looksLikeSecret(value: string): boolean {
  if (!/^[\w+=.:~-][\w+/=.:~-]{11,}$/.test(value) || value.includes('://')) return false
  if (PLACEHOLDER.test(value) || JOINED_WORDS.test(value)) return false
  return [/[a-z]/, /[A-Z]/, /\d/].filter((kind) => kind.test(value)).length >= 2
}

function anyOf(flags: string, ...patterns: RegExp[]): RegExp {
  return new RegExp(patterns.map(({ source }) => source).join('|'), flags)
}
