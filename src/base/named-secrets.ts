// Secrets that look like nothing in particular, and are told by the name before them: `password: …`, `API_KEY=…`, `"token": "…"`.

// All repetitions that could begin again at every character of a long line have an upper limit: the engine answers nobody
// while it masks a text, and the text may be anybody's.

/** What may stand before the text of a line: a diff sign, and its number as prompts write it ("+   12 | ", "- (12)| ", "12: "). */
export const LINE_HEAD = /[+\- ]?[ \t]{0,100}(?:(?:\d{1,9}|\(\d{0,9}\)) {0,2}[|:]?[ \t]{0,100})?/

const HOLDS =
  /secret|token(?!i[sz])|passw(?:or)?d|passphrase|pwd|credential|(?<![a-z])pass(?![a-z])|identified by|(?:api|private|access|account|auth|encryption|master|signing|jwt|hmac|aes|session|cookie|client)[_.-]?key/
/** The ends of names that tell of a secret without holding it. */
const DESCRIBES =
  /(?:type|name|prefix|suffix|url|uri|endpoint|path|file|header|field|param|label|format|length|count|ttl|id|error|exception|var|expir\w*)$/i

// From the word that tells on: what stands before it in a name says nothing more.
const NAME = `(?<name>(?:${HOLDS.source})[\\w-]{0,100})`
const TYPE = '(?:[ \\t]{0,40}:[ \\t]{0,40}|[ \\t]{1,40})[\\w&.*<>[\\]| ]{1,40}?'
const LITERAL = '[^"\'`\\r\\n]{8,2000}'
/** What turns a text into bytes: `b"…"`, `[]byte("…")`, `Buffer.from('…', 'hex')`. */
const CONVERTED = '(?:[bru]{1,2}|(?:\\[]byte|Buffer\\.from|bytes(?:\\.fromhex)?)\\()?'
const WORD = '[^\\s"\'`]{8,2000}'

/** The places of a secret behind its name. */
const IN_QUOTES = new RegExp(
  // Also of a type that stands between them, as what counts when a setting is missing, or as an argument.
  `(?<before>${NAME}(?:(?:["'\`][\\])]{0,2}|${TYPE})?[ \\t]{0,40}(?:=>|:?=|:|\\|\\||\\?\\?)|["'\`],|\\(|[ \\t])[ \\t]{0,40}${CONVERTED}(?<quote>"""|["'\`]))(?<value>${LITERAL})(?=\\k<quote>)`,
  'gi',
)
const WITHOUT_QUOTES = [
  // A line of its own, as in settings.
  `(?<before>^${LINE_HEAD.source}(?:-[ \\t]{1,40})?(?:(?:export|env|arg|set)[ \\t]{1,40})?["']?[\\w.-]{0,100}?${NAME}["']?(?:[ \\t]{0,40}[:=][ \\t]{0,40}|[ \\t]{1,40})["']?)(?<value>${WORD})(?=["']?[ \\t]{0,40}(?:[ \\t]#.*)?\\r?$)`,
  // "value" beside the name, or in the next line.
  `(?<before>${NAME}["']?[ \\t]{0,40},?(?:[ \\t]{1,40}|\\r?\\n${LINE_HEAD.source})["']?value["']?[ \\t]{0,40}[:=][ \\t]{0,40}["']?)(?<value>${WORD})`,
  // Within an address, then within a connection string, a command or markup.
  `(?<before>[?&][\\w.-]{0,100}?${NAME}=)(?<value>[^\\s"'\`;&<>]{8,2000})`,
  `(?<before>${NAME}[=>])(?<value>[^\\s"'\`;<>]{8,2000})(?=[\\s"'\`;<]|$)`,
  `(?<before>--[\\w-]{0,100}?${NAME}[ \\t]{1,40})(?<value>${WORD})`,
  // A header.
  `(?<before>${NAME}:[ \\t]{0,40})(?<value>${WORD})(?=["'\`])`,
].map((place) => new RegExp(place, 'gim'))

/** The text with `hidden` in place of what stands behind the name of a secret and reads like one. */
export function hideNamed(text: string, hidden: string): string {
  const hide =
    (isLiteral: boolean) =>
    (all: string, ...found: unknown[]) => {
      const { before, name, value } = found.at(-1) as Record<'before' | 'name' | 'value', string>
      if (DESCRIBES.test(name) || !looksLikeSecret(value) || (!isLiteral && CODE.test(value))) return all
      return before + hidden
    }
  return WITHOUT_QUOTES.reduce((rest, place) => rest.replace(place, hide(false)), text.replace(IN_QUOTES, hide(true)))
}

/** Values that only stand in for a secret. */
const PLACEHOLDER = [
  /^\$[\w.:-]+$/,
  // Put together when the code runs.
  /\{.*\}/,
  /^<.*>$/,
  /^%(?:\(\w+\)s?|\w*)$/,
  /^(?:x+|\*+|\.+)$/i,
  /your[_-]|changeme|example|placeholder|redacted|dummy/i,
]
export const isPlaceholder = (value: string): boolean => PLACEHOLDER.some((pattern) => pattern.test(value))

/** Words joined as in a name or a path to something. */
const JOINED_WORDS = /^[-_.:/*&]*[a-zà-ɏ]+\d?(?:[-_.:/]+(?:[a-zà-ɏ]+\d?|\d{1,2}))*[-_.:/=]*$/i
/** Letters and numbers that are one word in code. */
const TECHNICAL = /ed25519|p\d\d|u?int\d+|float\d+|sha\d+|md5|base64|utf8|oauth2|x509|argon2|pbkdf2|[hre]s256/gi
const NUMBER = /^[\d.,+-]+(?:e[+-]?\d+)?$/i
/** An expression that reads a value from elsewhere, or a type. */
const CODE = /[(){}[\],;<>|]|^[a-z_$][\w$]*(?:\??\.[a-z_$][\w$]*)+$/i
const KINDS = [/[a-zß-ÿ]/, /[A-ZÀ-Þ]/, /\d/, /[!@#$%^&*+=?~]/]

/** Whether a value reads like a key or a password, not like words. */
export function looksLikeSecret(value: string): boolean {
  if (/[^!-~À-ɏ]|:\/\//.test(value) || isPlaceholder(value) || NUMBER.test(value)) return false
  if (JOINED_WORDS.test(value.replace(TECHNICAL, 'word'))) return false
  const kinds = KINDS.filter((kind) => kind.test(value)).length
  return value.length >= (kinds > 2 ? 8 : 12) && kinds > 1
}
