import { hideNamed, isPlaceholder, LINE_HEAD, looksLikeSecret } from './named-secrets.ts'
import { hidePasswords } from './plain-passwords.ts'

/** No rule matches this text, so masking a text twice changes nothing. */
export const HIDDEN = '[hidden secret]'

/**
 * Replaces the diff of a secret file.
 * @public
 */
export const HIDDEN_FILE = '(contents hidden: this file can hold secrets)'

const ENV_TEMPLATE = /^\.env(?:\..+)?[.-](?:example|sample|template|dist)$|^(?:example|sample|template)\.env$/i

const SECRET_FILES = anyOf(
  'i',
  /^(?:\.env(?:[.~-].*)?|env)$/,
  /\.env(?:\.(?:bak|old|local))?$/,
  /^\.(?:envrc|dev\.vars)$/,
  /\.(?:pem|key|p8|p12|pfx|pkcs12|jks|keystore|ppk|asc|gpg|kdbx?|ovpn)$/,
  /^(?:id_(?:rsa|dsa|ecdsa|ed25519)(?:_sk)?(?:\..*)?|[\w-]+_(?:rsa|ed25519))$/,
  /^\.(?:npmrc|pypirc|netrc|git-credentials|pgpass|htpasswd|dockerconfigjson|terraformrc|vault-token|s3cfg|boto|ftpconfig)$/,
  // Data only: source files with such names are reviewed like any other.
  /^(?:[\w.-]*[._-])?(?:secrets?|credentials)(?:\.[\w-]+)*\.(?:json|ya?ml|toml|ini|env|txt|conf|cfg|properties|xml|enc|dec)$/,
  /^(?:credentials|\.?secrets?|htpasswd|pgpass\.conf|passwords?\.txt|cookies\.txt|\.?vault[_-]pass(?:word)?(?:\.txt)?)$/,
  /\.(?:tfvars(?:\.json)?|tfstate(?:\.backup)?|tfrc(?:\.json)?|kubeconfig)$/,
  /^(?:kubeconfig(?:\.ya?ml)?|\.dockercfg|_netrc|\.my\.cnf|terraform\.rc|\.?rclone\.conf|wg\d+\.conf)$/,
  /^(?:service[_-]?account[\w-]*|client_secret.*|[\w-]*firebase-adminsdk[\w-]*|g(?:cp|cloud|oogle)[\w-]*key|local\.settings|sftp-config)\.json$/,
  /^key(?:store)?\.properties$/,
)

// These patterns run on any text. Limit all repetitions that can start anywhere in a line, or a long line blocks the
// engine.

const KEY_BEGIN = /-----BEGIN [A-Z\d ]*PRIVATE KEY(?: BLOCK)?-----/
const KEY_END = /-----END [A-Z\d ]*PRIVATE KEY(?: BLOCK)?-----/
// For a key that is cut off before its end. Some formats have headers and an empty line above the body.
const KEY_HEADERS = new RegExp(
  `(?:\\r?\\n${LINE_HEAD.source}[A-Za-z][\\w-]*: .*){0,20}(?:\\r?\\n${LINE_HEAD.source}(?=\\r?\\n))?`,
)
const KEY_LINES = new RegExp(`(?:\\r?\\n${LINE_HEAD.source}[A-Za-z\\d+/=]{16,}(?=\\r?\\n|$))+`)
const PRIVATE_KEY = new RegExp(
  `${KEY_BEGIN.source}(?:[^]{0,20000}?${KEY_END.source}|${KEY_HEADERS.source}${KEY_LINES.source})?`,
  'g',
)

// A line of a private key whose beginning isn't part of the text.
const KEY_LINE = new RegExp(`^${LINE_HEAD.source}[A-Za-z\\d+/=]{4,}\\r?$`)

/** Documented formats of credentials for real services. */
const LIVE = [
  // AWS
  /\b(?:AKIA|ASIA|AGPA|AIDA|AROA|ANPA)[A-Z\d]{16}\b/,
  // GitHub, GitLab
  /\bgh[pousr]_[A-Za-z\d]{30,}/,
  /\bgithub_pat_\w{22,}/,
  /\bgl(?:pat|dt|rt|ptt|cbt|oas|agent)-[\w-]{20,}/,
  // OpenAI, Anthropic, OpenRouter
  /\bsk-[\w-]{20,}/,
  // Stripe
  /\b[sr]k_live_[A-Za-z\d]{16,}/,
  /\bwhsec_[A-Za-z\d]{20,}/,
  // Slack
  /\bxox[abposr]-[A-Za-z\d-]{10,}/,
  /\bxapp-\d-[A-Za-z\d-]{20,}/,
  /hooks\.slack\.com\/services\/[A-Za-z\d/]+/,
  // Discord
  /discord(?:app)?\.com\/api\/webhooks\/\d{1,30}\/[\w-]{40,}/,
  // Supabase
  /\bsbp_[\da-f]{40}\b/,
  /sb_secret_[\w-]{20,}/,
  // Google
  /\bAIza[\w-]{35}(?!\w)/,
  /GOCSPX-[\w-]{20,}/,
  // Packages and images: npm, PyPI, RubyGems, Docker
  /\bnpm_[A-Za-z\d]{36}/,
  /\brubygems_[\da-f]{48}/,
  /\bpypi-[\w-]{50,}/,
  /\bdckr_pat_[\w-]{20,}/,
  // Mail and messages: SendGrid, Mailgun, Resend, Twilio, Telegram
  /\bSG\.[\w-]{16,32}\.[\w-]{32,64}/,
  /\bkey-[\da-f]{32}\b/,
  /\bre_[A-Za-z\d]{8,}_[A-Za-z\d]{16,}/,
  /\bSK[\da-f]{32}\b/,
  /\b\d{8,10}:AA[\w-]{33}/,
  // Clouds and their tools: Azure, DigitalOcean, Vault, Terraform, Pulumi, Doppler, Databricks, Grafana, Sentry, New Relic, Netlify
  /\bsig=[\w%-]{40,}/,
  /\bdo[opr]_v1_[\da-f]{64}/,
  /\bhv[bsr]\.[\w-]{24,}/,
  /\.atlasv1\.[\w-]{60,}/,
  /\bpul-[\da-f]{40}\b/,
  /\bdp\.(?:pt|st|ct|sa|scim|audit)\.[\w.-]{40,}/,
  /\bdapi[\da-f]{32}\b/,
  /\bgl(?:sa|c)_[\w+/=]{32,}/,
  /\bsntry[su]_[\w+/=]{32,}/,
  /\bNRAK-[A-Z\d]{27}\b/,
  /\bnfp_[A-Za-z\d]{36,}/,
  // Hugging Face, Groq, Replicate, xAI, Perplexity; Shopify, Square, Linear, Notion, Figma, Airtable, Atlassian, Postman
  /\bhf_[A-Za-z\d]{34}/,
  /\bgsk_[A-Za-z\d]{40,}/,
  /\br8_[A-Za-z\d]{37}/,
  /\bshp(?:at|ca|pa|ss)_[\da-f]{32}/,
  /\blin_api_[A-Za-z\d]{32,}/,
  /\bntn_[A-Za-z\d]{40,}/,
  /\bfigd_[\w-]{32,}/,
  /\b(?:xai|pplx)-[A-Za-z\d]{40,}/,
  /\bsq0(?:atp|csp)-[\w-]{22,}/,
  /\bpat[A-Za-z\d]{14}\.[\da-f]{64}\b/,
  /\bATATT3[\w=-]{50,}/,
  /\bPMAK-[\da-f]{24}-[\da-f]{34}\b/,
]
const STRIPE_TEST_KEY = /\b[sr]k_test_[A-Za-z\d]{16,}/
const GOOGLE_ACCESS_TOKEN = /ya29\.[\w-]{20,}/
const JSON_WEB_TOKEN = /eyJ[\w-]{8,2000}\.eyJ[\w-]{8,}\.[\w-]{8,}/

const LIVE_KEY = anyOf('', KEY_BEGIN, ...LIVE)
const KNOWN_FORMAT = anyOf('g', ...LIVE, STRIPE_TEST_KEY, GOOGLE_ACCESS_TOKEN, JSON_WEB_TOKEN)

const AUTHORIZATION = /\b((?:Bearer|Basic|Token)[ \t]+)([\w.~+/=-]{16,})/gi

/** `curl -u name:password` */
const USER_OPTION = /(\s(?:-u|--user)[ =]?["']?[\w.@-]{1,100}:)((?!\/\/)[^\s"']{6,200})/g
// The keys of Sentry are public.
const TOKEN_IN_URL = /([a-z\d+.-]:\/\/)([^\s:@/"'`]{16,200})(?=@(?![\w.]{0,100}sentry\.io))/gi

const PASSWORD_IN_URL = /([a-z\d+.-]:\/\/[^\s:@/"'`]*:)([^\s/"'`]+)(?=@)/gi
/** Dummy passwords in documentation. */
const DOC_PASSWORD = /^(?:pass|password|secret|pwd|xyz|abc|123|[a-z])$/i

/** Only checks the name. The contents of secret files must never leave the machine. */
export function isSecretFile(path: string): boolean {
  const name = path.slice(path.lastIndexOf('/') + 1)
  return SECRET_FILES.test(name) && !ENV_TEMPLATE.test(name)
}

export const hideSecrets = (text: string): string => hidePasswords(hideKeys(text), HIDDEN)

/** Leaves passwords that are plain words. */
export function hideKeys(text: string): string {
  const masked = withoutKeyEnds(text.replace(PRIVATE_KEY, HIDDEN))
    .replace(KNOWN_FORMAT, HIDDEN)
    .replace(AUTHORIZATION, (all, before, value) => (looksLikeSecret(value) ? before + HIDDEN : all))
    .replace(USER_OPTION, (all, before, value) => (looksLikeSecret(value) ? before + HIDDEN : all))
    .replace(TOKEN_IN_URL, (all, before, value) => (looksLikeSecret(value) ? before + HIDDEN : all))
    .replace(PASSWORD_IN_URL, (all, before, value) =>
      DOC_PASSWORD.test(value) || isPlaceholder(value) ? all : before + HIDDEN,
    )
  return hideNamed(masked, HIDDEN)
}

/** Like `hideSecrets`, but keeps the line numbers. */
export const hideInPlace = (text: string): string =>
  hideSecrets(text.replace(PRIVATE_KEY, (key) => HIDDEN + '\n'.repeat(key.split('\n').length - 1)))

/** Returns a function that masks line by line, including all lines of a private key. */
export function lineMask(): (line: string) => string {
  let end: string | undefined
  return (line) => {
    end ??= endOfKey(line)
    if (!end) return hideSecrets(line)
    if (line.includes(end)) end = undefined
    return HIDDEN
  }
}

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

/** Never cut a text before masking it: the rest of a secret at the cut might not be recognized. */
export const safeStart = (text: string, length: number): string => hideSecrets(text).slice(0, length)

/** Detects credentials with a known format. "test" ones only work for tests. */
export function secretOn(line: string): 'live' | 'test' | undefined {
  if (LIVE_KEY.test(line)) return 'live'
  return STRIPE_TEST_KEY.test(line) ? 'test' : undefined
}

/** Returns the end marker of the private key that begins on this line. */
export function endOfKey(line: string): string | undefined {
  return KEY_BEGIN.exec(line)?.[0].replace('BEGIN', 'END')
}

function anyOf(flags: string, ...patterns: RegExp[]): RegExp {
  return new RegExp(patterns.map(({ source }) => source).join('|'), flags)
}
