// Finds passwords that are plain words, in places where nothing else can be. In code, such words are often labels, types
// or examples, so there only values that look like a secret are hidden: see named-secrets.ts.
import { CODE, isPlaceholder, LINE_HEAD, replaceLines } from './named-secrets.ts'

// These patterns run on any text. Limit all repetitions that can start anywhere in a line, or a long line blocks the
// engine.

const VALUE = '[^\\s"\'`;|&<>(){}[\\],]{4,200}'
/** The options between a command and its password. */
const OPTIONS = '[^\\n|;&]{0,200}?[ \\t]'
const USER = '(?:user|uid|username|user id|login)'
const PASSWORD = '(?:password|passwd|pwd|pass)'
const IS = '["\']?[ \\t]{0,9}[=:][ \\t]{0,9}["\']?'

const COMMANDS = [
  `(?:mysql|mariadb)\\w{0,20}(?=[ \\t])${OPTIONS}-p`,
  'sshpass[ \\t]{1,9}-p[ \\t]?',
  `redis-cli${OPTIONS}-a[ \\t]`,
  `docker[ \\t]login${OPTIONS}-p[ \\t]`,
  `zip${OPTIONS}-P[ \\t]`,
  `curl${OPTIONS}(?:-u|--user)[ \\t]["']?[\\w.@-]{1,100}:(?!//)`,
  `openssl${OPTIONS}(?:-[kK][ \\t]|-pass(?:in|out)?[ \\t]pass:)`,
  `keytool${OPTIONS}-(?:store|key)pass[ \\t]`,
  `gpg${OPTIONS}--passphrase[ \\t]`,
  `(?:mysql|mariadb|mongo|docker[ \\t]login|psql)\\w{0,20}${OPTIONS}--password[ =]`,
  'PGPASSWORD=',
  'kubectl[^\\n]{0,200}--from-literal[= ][\\w.-]{0,40}password=',
]

const NAME = '[\\w.-]{0,60}(?:password|passwd|passphrase|(?<![a-z])pass|pwd)'
const END = '(?=["\']?[ \\t]{0,40}(?:[ \\t]#.*)?\\r?$)'

const PLACES = [
  // Settings and environment variables, on a line of their own.
  new RegExp(
    `(?<=(?:^${LINE_HEAD.source}(?:-[ \\t]{1,9})?(?:(?:export|env|arg|set)[ \\t]{1,9})?["']?|-e[ \\t]{1,9})(?:${NAME}(?:=|:[ \\t]{1,9})|(?:requirepass|masterauth)[ \\t]{1,9})["']?)${VALUE}${END}`,
    'gim',
  ),
  // Literals in code, but not the messages of a form.
  new RegExp(
    `(?<=(?<!\\b(?:errors?|labels?|messages?)(?:\\.|\\[["']))(?:password|passwd|passphrase)(?:["'][\\])]|: str(?:ing)?| string)?[ \\t]{0,9}(?::=|[!=]?={1,2})[ \\t]{0,9}["'])${VALUE}(?=["'][ \\t]{0,9}(?:[;,)]|\\r?$))`,
    'gim',
  ),
  // In objects. Labels and translations usually start with a capital letter.
  /(?<=(?:[Pp]assword|[Pp]asswd|[Pp]assphrase)["']?:[ \t]{0,9}["'])[a-z\d][!#-&*-~]{3,200}(?=["'][ \t]{0,9}(?:[,;)}]|\r?$))/gm,
  /(?<=(?:#define[ \t]{1,9}|\bdefine\(["'])[A-Z_]{0,60}PASS(?:WORD)?(?:[ \t]{1,9}|["'],[ \t]{0,9})["'])[^"'\n]{4,200}(?=["'])/g,
  // Markup.
  new RegExp(`(?<=<password>|\\bname="[\\w.-]{0,60}password"[ \\t]{1,9}value=")${VALUE}(?=["<])`, 'gi'),
  // SQL.
  /(?<=\b(?:WITH|ROLE \w{1,60}|SET|USER \w{1,60}) PASSWORD[ =]{1,3}'|\bIDENTIFIED (?:WITH \S{1,60} )?BY ')[^'\n]{4,200}(?=')/gi,
  // Commands.
  new RegExp(`(?<=\\b(?:${COMMANDS.join('|')})["']?)${VALUE}`, 'g'),
  // Next to the name of the user: in code, connection strings and `.netrc` files.
  new RegExp(
    `(?<=\\b${USER}${IS}[\\w.@%-]{1,100}["']?[;, ][^\\n]{0,60}?\\b${PASSWORD}["']?[ \\t]{0,9}[=:][ \\t]{0,9}["'])${VALUE}(?=["'])`,
    'gim',
  ),
  new RegExp(`(?<=\\b${USER}=[\\w.@%-]{1,100}[; ][^\\n]{0,60}?\\b${PASSWORD}=)${VALUE}(?=["'; ]|$)`, 'gim'),
  /(?<=\blogin[ \t]{1,9}\S{1,100}[ \t]{1,9}password[ \t]{1,9})\S{4,200}(?=[ \t]{0,9}\r?$)/gm,
]

/** Part of every line that these rules can match. */
const HINT = /pass|pwd|masterauth|identified|mysql|mariadb|redis-cli|docker|\bzip|curl|openssl/gi

/** Defaults of development databases, and words that stand for a password in examples, types and tests. */
const DUMMY =
  /^(?:.*(?:pass|pwd|secret|test|string|hash|hidden|token).*|[1-9]{1,8}0?|\d+(?:\.\d+)+|bool(?:ean)?|number|postgres|root|toor|admin|guest|user|mysql|redis|text|none|null|nil|true|false|required|optional|value|wrong|[-\\$/].*)$/i

/** Hides every value in these places, except for well-known dummies. */
export function hidePasswords(text: string, hidden: string): string {
  const isOther = (value: string) => /[^!-~ ]/.test(value) || isPlaceholder(value) || CODE.test(value)
  const hide = (value: string) => (DUMMY.test(value) || isOther(value) ? value : hidden)
  return replaceLines(text, HINT, (line) => PLACES.reduce((rest, place) => rest.replace(place, hide), line))
}
