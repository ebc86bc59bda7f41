// Finds secrets without a format of their own by the name before them: `password: …`, `API_KEY=…`, `"token": "…"`.

// These patterns run on any text. Limit all repetitions that can start anywhere in a line, or a long line blocks the
// engine.

/** A diff sign and a line number before the text of a line, as in "+   12 | ", "- (12)| " or "12: ". */
export const LINE_HEAD = /[+\- ]?[ \t]{0,100}(?:(?:\d{1,9}|\(\d{0,9}\)) {0,2}[|:]?[ \t]{0,100})?/

const HOLDS =
  /secret|token(?!i[sz])|passw(?:or)?d|requirepass|masterauth|_auth(?=[ \t]{0,9}=)|passphrase|pwd|credential|(?<![a-z])pass(?![a-z])|identified by|(?:api|private|access|account|auth|encryption|master|signing|jwt|hmac|aes|session|cookie|client)[_.-]?key/
/** Names that describe a secret without containing it, such as `tokenType`. */
const DESCRIBES =
  /(?:type|name|prefix|suffix|url|uri|endpoint|path|file|header|field|param|label|format|length|count|ttl|id|error|exception|var|expir\w*)$/i

// Starts at the word that indicates a secret.
const NAME = `(?<name>(?:${HOLDS.source})[\\w-]{0,100})`
const TYPE = '(?:[ \\t]{0,40}:[ \\t]{0,40}|[ \\t]{1,40})[\\w&.*<>[\\]|][\\w&.*<>[\\]| ]{0,39}?'
const LITERAL = '[^"\'`\\r\\n]{8,2000}'
/** A string prefix or a conversion to bytes: `b"…"`, `[]byte("…")`, `Buffer.from('…', 'hex')`. */
const CONVERTED = '(?:[bru]{1,2}|(?:\\[]byte|Buffer\\.from|bytes(?:\\.fromhex)?)\\()?'
const WORD = '[^\\s"\'`]{8,2000}'

const IN_QUOTES = new RegExp(
  // Includes types in between, default values (`|| '…'`) and arguments.
  `(?<before>${NAME}(?:(?:["'\`][\\])]{0,2}|${TYPE})?[ \\t]{0,40}(?:=>|:?=|:|\\|\\||\\?\\?)|["'\`],|\\(|[ \\t])[ \\t]{0,40}${CONVERTED}(?<quote>"""|["'\`]))(?<value>${LITERAL})(?=\\k<quote>)`,
  'gi',
)
const WITHOUT_QUOTES = [
  // On a line of its own, as in settings.
  `(?<before>^${LINE_HEAD.source}(?:-[ \\t]{1,40})?(?:(?:export|env|arg|set)[ \\t]{1,40})?["']?[\\w.-]{0,100}?${NAME}["']?(?:[ \\t]{0,40}[:=][ \\t]{0,40}|[ \\t]{1,40})["']?)(?<value>${WORD})(?=["']?[ \\t]{0,40}(?:[ \\t]#.*)?\\r?$)`,
  // In URLs; in connection strings and markup; as options of commands.
  `(?<before>[?&][\\w.-]{0,100}?${NAME}=)(?<value>[^\\s"'\`;&<>]{8,2000})`,
  `(?<before>${NAME}[=>])(?<value>[^\\s"'\`;<>]{8,2000})(?=[\\s"'\`;<]|$)`,
  `(?<before>--[\\w-]{0,100}?${NAME}[ \\t]{1,40})(?<value>${WORD})`,
  // In an object on one line.
  `(?<before>[{,][ \\t]{0,9}["']?[\\w.-]{0,100}?${NAME}["']?:[ \\t]{1,9})(?<value>[^\\s"'\`,]{8,2000})(?=[ \\t]{0,9}[,}])`,
  // In commands that change settings, and in URLs.
  `(?<before>\\bset[ \\t]{1,9}[\\w.-]{0,100}?${NAME}[ \\t]{1,9})(?<value>${WORD})`,
  `(?<before>(?:[?&]|--from-literal[= ])(?<name>key|sig|signature)=)(?<value>[^\\s"'\`;&<>]{16,2000})`,
  // In HTTP headers.
  `(?<before>${NAME}:[ \\t]{0,40})(?<value>${WORD})(?=["'\`])`,
].map((place) => new RegExp(place, 'gim'))

/** After the word "value", next to the name or on the next line. */
const AFTER_VALUE = new RegExp(
  `(?<before>${NAME}["']?[ \\t]{0,40},?(?:[ \\t]{1,40}|\\r?\\n${LINE_HEAD.source})["']?value["']?[ \\t]{0,40}[:=][ \\t]{0,40}["']?)(?<value>${WORD})`,
  'gi',
)

/** The line or the block of text below a name, as in YAML. */
const BELOW_NAME = new RegExp(
  `^(?<=^${LINE_HEAD.source}["']?[\\w.-]{0,100}?${NAME}["']?:[ \\t]{0,9}(?:[|>][+-]?)?[ \\t]{0,9}\\r?\\n)(?:${LINE_HEAD.source}[ \\t]{1,100}${WORD}\\r?(?:\\n|$)){1,100}`,
  'gim',
)
const LAST_WORD = /[^\s"'`]{8,}(?=\r?$)/gm

/** Arguments that are keys: `jwt.sign(user, '…')`, `createHmac('sha256', '…')`, `auth=('ann', '…')`. */
const KEY_ARGUMENT =
  /(?<=\b(?:jwt\.(?:sign|verify|encode|decode)|createHmac|createCipheriv|hmac\.new|AES\.new|Fernet|auth=|(?:HTTP)?BasicAuth)\((?:[^"'`\n]{0,100}|[^\n]{0,100},[ \t]{0,9})b?["'`])[^"'`\n]{8,500}(?=["'`])/g

const COOKIE = /(?<=\bCookie: [^\n"']{0,500}=)[^\s;,"'=]{16,}/gi

/** Part of every line that the rules for single lines can match. */
const HINT = new RegExp(
  `${HOLDS.source}|[?&= ](?:key|sig|signature)=|\\b(?:Cookie: |jwt\\.|create(?:Hmac|Cipheriv)|hmac|AES|Fernet|auth=|(?:HTTP)?BasicAuth)`,
  'gi',
)

/** Hides values that follow the name of a secret and look like one. */
export function hideNamed(text: string, hidden: string): string {
  const hide =
    (isLiteral: boolean) =>
    (all: string, ...found: unknown[]) => {
      const { before, name, value } = found.at(-1) as Record<'before' | 'name' | 'value', string>
      if (DESCRIBES.test(name) || !looksLikeSecret(value) || (!isLiteral && CODE.test(value))) return all
      return before + hidden
    }
  const hideLiteral = (value: string) => (looksLikeSecret(value) ? hidden : value)
  const inLine = (line: string) =>
    WITHOUT_QUOTES.reduce((rest, place) => rest.replace(place, hide(false)), line.replace(IN_QUOTES, hide(true)))
      .replace(KEY_ARGUMENT, hideLiteral)
      .replace(COOKIE, hideLiteral)
  return replaceLines(text, HINT, inLine)
    .replace(AFTER_VALUE, hide(false))
    .replace(BELOW_NAME, (block) =>
      block.replace(LAST_WORD, (value) => (CODE.test(value) ? value : hideLiteral(value))),
    )
}

/** Replaces the lines that contain `hint`, a global pattern. Searching for it is much faster than the rules for secrets. */
export function replaceLines(text: string, hint: RegExp, replace: (line: string) => string): string {
  const parts: string[] = []
  let end = 0
  hint.lastIndex = 0
  for (let found = hint.exec(text); found; found = hint.exec(text)) {
    const start = text.lastIndexOf('\n', found.index) + 1
    parts.push(text.slice(end, start))
    end = text.indexOf('\n', start)
    if (end < 0) end = text.length
    parts.push(replace(text.slice(start, end)))
    hint.lastIndex = end
  }
  return parts.join('') + text.slice(end)
}

const PLACEHOLDER = [
  /^\$[\w.:-]+$/,
  // Filled at run time.
  /\{.*\}/,
  /^<.*>$/,
  /^%(?:\(\w+\)s?|\w*)$/,
  /^(?:x+|\*+|\.+)$/i,
  /your[_-]|changeme|example|placeholder|redacted|dummy/i,
]
export const isPlaceholder = (value: string): boolean => PLACEHOLDER.some((pattern) => pattern.test(value))

const JOINED_WORDS = /^[-_.:/*&]*[a-zà-ɏ]+\d?(?:[-_.:/]+(?:[a-zà-ɏ]+\d?|\d{1,2}))*[-_.:/=]*$/i
/** Technical terms with digits, which count as words. */
const TECHNICAL = /ed25519|p\d\d|u?int\d+|float\d+|sha\d+|md5|base64|utf8|oauth2|x509|argon2|pbkdf2|[hre]s256/gi
const NUMBER = /^[\d.,+-]+(?:e[+-]?\d+)?$/i
/** An expression or a type, not a literal value. */
export const CODE = /[(){}[\],;<>|]|^!{0,2}[a-z_$][\w$]*(?:\??\.[a-z_$][\w$]*)+!?$|^!{1,2}[a-z_$][\w$]*$/i
const KINDS = [/[a-zß-ÿ]/, /[A-ZÀ-Þ]/, /\d/, /[!@#$%^&*+=?~]/]

export function looksLikeSecret(value: string): boolean {
  if (/[^!-~À-ɏ]|:\/\//.test(value) || isPlaceholder(value) || NUMBER.test(value)) return false
  if (JOINED_WORDS.test(value.replace(TECHNICAL, 'word'))) return false
  const kinds = KINDS.filter((kind) => kind.test(value)).length
  return value.length >= (kinds > 2 ? 8 : 12) && kinds > 1
}
