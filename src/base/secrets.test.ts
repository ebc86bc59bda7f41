import { expect, test } from 'vitest'
import { HIDDEN, hideInPlace, hideSecrets, isSecretFile, secretOn } from './secrets.ts'

// Assembled at run time, because secret scanners would report complete keys.
const mixed = (length: number) => 'a1B2c3D4e5F6g7H8'.repeat(5).slice(0, length)
const armour = (word: string, kind = 'RSA PRIVATE KEY') => `-----${word} ${kind}-----`

test('recognizes secret files by their names', () => {
  const secret = ['.env', 'api/.env.local', '.ENV.production', '.envrc', 'secrets.yaml', 'credentials.prod.json']
  const more = ['.aws/credentials', 'tls/server.pem', 'id_ed25519.pub', 'main.tfvars.json', '.npmrc']
  const others = ['prod-secrets.json', 'client_secret_1.json', 'service_account.json', 'vault_pass.txt', 'AuthKey.p8']
  const open = [
    'token.json',
    'secret-list.yaml',
    '.env.example',
    '.env.local.sample',
    '.env.dist',
    '.env-example',
    'example.env',
    'secrets.go',
    'credentials.py',
    '.env/readme.md',
    'key',
  ]
  expect([...secret, ...more, ...others, ...open].filter(isSecretFile)).toEqual([...secret, ...more, ...others])
})

test.each([
  ['live', `AKIA${'A1B2C3D4'.repeat(2)}`],
  ['live', `github_pat_${mixed(22)}`],
  ['live', `glpat-${mixed(20)}`],
  ['live', `sk-ant-${mixed(20)}`],
  ['live', `rk_live_${mixed(16)}`],
  ['test', `sk_test_${mixed(16)}`],
  ['live', `whsec_${mixed(20)}`],
  ['live', `xoxb-${mixed(10)}`],
  ['live', `hooks.slack.com/services/T0/B0/${mixed(8)}`],
  ['live', `sbp_${'0123abcd'.repeat(5)}`],
  ['live', `sb_secret_${mixed(20)}`],
  ['live', `AIza${mixed(35)}`],
  ['live', `GOCSPX-${mixed(20)}`],
  ['live', `npm_${mixed(36)}`],
  ['live', `SG.${mixed(22)}.${mixed(43)}`],
  ['live', `12345678:AA${mixed(33)}`],
  ['live', `hvs.${mixed(24)}`],
  ['live', `shpat_${'0123abcd'.repeat(4)}`],
  ['live', `hf_${mixed(34)}`],
  [undefined, `ya29.${mixed(20)}`],
  [undefined, `eyJ${mixed(8)}.eyJ${mixed(8)}.${mixed(8)}`],
  ['live', armour('BEGIN')],
])('detects the format (%s) of %s', (kind, key) => {
  expect(hideSecrets(`call("${key}", 1)`)).toBe(`call("${HIDDEN}", 1)`)
  expect(secretOn(`call("${key}", 1)`)).toBe(kind)
})

test('detects the key formats of other services', () => {
  const hex = (length: number) => '0123abcd'.repeat(8).slice(0, length)
  const capitals = mixed(27).toUpperCase()
  const keys = [
    ...['ghp', 'gho', 'ghu', 'ghs', 'ghr'].map((name) => `${name}_${mixed(30)}`),
    ...['gldt', 'glrt', 'glptt', 'glcbt', 'gloas', 'glagent'].map((name) => `${name}-${mixed(20)}`),
    ...['doo', 'dop', 'dor'].map((name) => `${name}_v1_${hex(64)}`),
    ...['hvb', 'hvr'].map((name) => `${name}.${mixed(24)}`),
    ...['shpca', 'shppa', 'shpss'].map((name) => `${name}_${hex(32)}`),
    ...[`ASIA${capitals.slice(0, 16)}`, `xapp-1-${mixed(20)}`, `rubygems_${hex(48)}`, `pypi-${mixed(50)}`],
    ...[`dckr_pat_${mixed(20)}`, `key-${hex(32)}`, `re_${mixed(8)}_${mixed(16)}`, `SK${hex(32)}`, `sig=${mixed(40)}`],
    ...[`a.atlasv1.${mixed(60)}`, `pul-${hex(40)}`, `dp.pt.${mixed(40)}`, `dapi${hex(32)}`, `glsa_${mixed(32)}`],
    ...[`sntrys_${mixed(32)}`, `NRAK-${capitals}`, `nfp_${mixed(36)}`, `gsk_${mixed(40)}`, `r8_${mixed(37)}`],
    ...[`lin_api_${mixed(32)}`, `ntn_${mixed(40)}`, `figd_${mixed(32)}`, `xai-${mixed(40)}`, `pplx-${mixed(40)}`],
    ...[`sq0atp-${mixed(22)}`, `pat${mixed(14)}.${hex(64)}`, `ATATT3${mixed(50)}`, `PMAK-${hex(24)}-${hex(34)}`],
  ]
  expect(keys.filter((key) => secretOn(`call("${key}")`) !== 'live' || !hideSecrets(key).includes(HIDDEN))).toEqual([])
})

test.each([
  [`Authorization: Bearer ${mixed(16)}`, `Authorization: Bearer ${HIDDEN}`],
  ['Bearer some-words-joined-by-hyphens', ''],
  [`postgres://ann:hunter2@db/shop`, `postgres://ann:${HIDDEN}@db/shop`],
  [`redis://:hunter2@cache`, `redis://:${HIDDEN}@cache`],
  ['postgres://ann:password@db and mysql://ann:$DB_PASSWORD@db and amqp://ann:%(word)s@queue', ''],
  [`{ "api-key": "${mixed(12)}" }`, `{ "api-key": "${HIDDEN}" }`],
  [`const dbPassword = '${mixed(12)}'`, `const dbPassword = '${HIDDEN}'`],
  [`:auth_token => \`${mixed(12)}\``, `:auth_token => \`${HIDDEN}\``],
  [`'url:' token = '${mixed(12)}'`, `'url:' token = '${HIDDEN}'`],
  [`token = '${mixed(7)}'; token = 'onlyLettersHere'; token = 'lettersAndDigit7'`, ''],
  [`token = 'has a ${mixed(12)}'; token = 'example${mixed(12)}'; token = 'urn:ietf:params:oauth2'`, ''],
  [`tokenType = '${mixed(12)}'; secretUrl = '${mixed(12)}'; tokenExpiry = '${mixed(12)}'`, ''],
  [`export API_TOKEN=${mixed(12)} # mine`, `export API_TOKEN=${HIDDEN} # mine`],
  [`FOO=TOKEN=${mixed(12)}`, `FOO=TOKEN=${HIDDEN}`],
  [`API_TOKEN = settings.apiToken2Value; API_TOKEN=read2('Token'); TOKEN_ID=${mixed(12)}`, ''],
  // '' means that nothing is hidden.
])('hides values depending on their context: %s', (text, hidden) => {
  expect(hideSecrets(text)).toBe(hidden || text)
  expect(hideSecrets(hidden || text)).toBe(hidden || text)
})

const WORD = 'Tr0ub4dor&3'
const KEY = '9f8e7d6c5b4a3f2e'

test.each([
  ['settings', [`password: ${WORD}`, `  - db_password: ${WORD}`, `api.key = ${KEY}`, `spring.mail.pass=${WORD} # old`]],
  ['containers', [`ENV API_KEY ${KEY}`, `ARG TOKEN=${KEY}`, `- name: DB_PASSWORD\n  value: ${WORD}`]],
  [
    'literals',
    [`password := "${WORD}"`, `const key: string = 'a'; apiKey: string = '${KEY}'`, `var token string = "${KEY}"`],
  ],
  ['default values', [`process.env.JWT_SECRET || '${WORD}'`, `environ.get("API_KEY", "${KEY}")`]],
  ['calls', [`user.setPassword('${WORD}')`, `environ["DB_PASSWORD"] = "${WORD}"`]],
  ['connections', [`Server=db;Uid=app;Pwd=${WORD};Encrypt=true`, `"host=db password=${WORD} sslmode=off"`]],
  ['addresses', [`mysql://app:p@${WORD}@db/shop`, `'https://a.example/v1?api_key=${KEY}&page=1'`]],
  [
    'commands',
    [
      `login --auth-token ${KEY}`,
      `curl -u ann:${WORD} -H 'X: 1'`,
      `curl -H "X-Api-Key: ${KEY}"`,
      `authorization: bearer ${mixed(16)}`,
    ],
  ],
  ['markup', [`<password>${WORD}</password>`, `<add key="ApiKey" value="${KEY}" />`]],
])('hides passwords and keys in %s', (_, texts) => {
  for (const text of texts) {
    for (const shown of [
      text,
      text.replace(/^/gm, '+'),
      text.replace(/^/gm, '+   12 | '),
      text.replace(/^/gm, '   12  '),
    ]) {
      const hidden = hideSecrets(shown)
      expect([hidden.includes(HIDDEN), hidden]).toEqual([
        true,
        shown.replace(/Tr0ub4dor&3|9f8e7d\w+|a1B2c3\w+|p@Tr.*(?=@)/, HIDDEN),
      ])
      expect(hideSecrets(hidden)).toBe(hidden)
    }
  }
})

test.each([
  'api_key: |\n  #\n  #',
  'token:\n  #',
  '{ user: root, token: # }',
  'aws configure set aws_secret_access_key #',
  'kubectl create secret generic a --from-literal=key=#',
  "jwt.sign({ id }, '#')",
  "createHmac('sha256', '#')",
  "HTTPBasicAuth('ann', '#')",
  '_auth=#',
  'Cookie: theme=dark; session=#; id=#',
  'git clone https://#@git.example/a.git',
])('hides all keys in %j', (text) => {
  expect(hideSecrets(text.replaceAll('#', KEY))).toBe(text.replaceAll('#', HIDDEN))
})

test('hides passwords that are plain words where nothing else can be', () => {
  const texts = `DB_PASSWORD=#
      - MYSQL_PASSWORD: '#' # local
  password: #
db_password = "#"
connect({ user: 'app', password: '#', port: 1 })
{ "oldPassword": "#" }
if (password === '#') {
host=db user=app password=#
CREATE USER ann WITH PASSWORD '#';
mysql -u root -p# shop
mysqldump --password=# shop
sshpass -p # ssh db
redis-cli -h db -a # ping
curl -u ann:# https://a.example
openssl rsa -passin pass:# -in a
machine a.example login ann password #
define('DB_PASSWORD', '#');
<password>#</password>`
  const hidden = texts.replaceAll('#', HIDDEN).replace(`${HIDDEN} local`, '# local')
  expect(hideSecrets(texts.replaceAll('#', 'sunflower').replace('sunflower local', '# local'))).toBe(hidden)
  expect(hideSecrets(hidden)).toBe(hidden)
  const code = `password: string
  password: form.value
"password": "Kennwort",
  httpPassword: boolean
"secure-random-password": "0.2.1"
PASSWORD=Łódź
POSTGRES_PASSWORD: postgres
password = newPassword
return { user, token: auth.accessToken! }
No username and password provided, so the login with a password fails
mysql -u root -p$DB_PASSWORD shop
PWD=/home/ann
connect(user=name, password=entered, host=db)
connect({ user: 'app', password: entered })
errors.password = 'tooShort'
confirm(password, 'Repeat it')`
  expect(hideSecrets(code)).toBe(code)
})

test('leaves code unchanged that only mentions secrets', () => {
  const code = `password: string
token: \${{ secrets.NPM_TOKEN }}
secretKey: Ed25519PrivateKey | None
  password: user.password2Hash,
apiToken = createToken2(user, 'sha256')
const url = \`\${base}/tokens/\${token2Id}\`
const TOKEN = 'auth:token:v2'
"api_key": "API-Schlüssel",
"max_tokens": 128000, "token_cost": 0.025e-6
label: t('password.tooShort2'), tokenizer: 'gpt-4-0613'
postgresql://{user}:{password}@{host}
fill={ink.token("--text-05")}
Secret string \`json:"secret" binding:"omitempty,min=16,ascii"\``
  expect(hideSecrets(code)).toBe(code)
})

test('hides all lines of a private key, even if its end is missing', () => {
  const body = `+${mixed(64)}\n+${mixed(16)}`
  expect(hideSecrets(`a\n+${armour('BEGIN')}\n${body}\n+short\n+${armour('END')}\nb`)).toBe(`a\n+${HIDDEN}\nb`)
  expect(hideSecrets(`+${armour('BEGIN')}\n${body}\n${mixed(15)}\n`)).toBe(`+${HIDDEN}\n${mixed(15)}\n`)
  expect(hideSecrets(`${armour('BEGIN', 'PGP PRIVATE KEY BLOCK')}\nVersion: 1\n\n${mixed(64)}`)).toBe(HIDDEN)
  expect(hideSecrets(`${armour('BEGIN')}\n\nplain text`)).toBe(`${HIDDEN}\n\nplain text`)
})

test('hides the end of a private key without its beginning, and can keep the number of lines', () => {
  const end = ` ${mixed(64)}\n ${mixed(8)}==\n ${armour('END')}`
  expect(hideSecrets(` a()\n${end}\n+b`)).toBe(` a()\n ${HIDDEN}\n ${HIDDEN}\n ${armour('END')}\n+b`)
  expect(hideInPlace(`a\n${armour('BEGIN')}\n${end}\nb`)).toBe(`a\n${HIDDEN}\n\n\n\nb`)
})

test.each([
  ['a numbered diff', (text: string, n: number) => `+${`${n}`.padStart(5)} | ${text}`],
  ['removed lines', (text: string, n: number) => `- (${n})| ${text}`],
  ['numbered lines', (text: string, n: number) => `${`${n}`.padStart(5)}  ${text}`],
  ['a list of lines', (text: string, n: number) => `${n}: ${text}`],
  ['an indented block', (text: string) => `+    ${text}`],
])('hides a truncated private key in %s', (_where, line) => {
  const key = [armour('BEGIN'), 'Proc-Type: 4,ENCRYPTED', '', ...Array(30).fill(mixed(64)), mixed(16)]
  const text = key.map((part, at) => line(part, at + 9)).join('\n')
  expect(hideSecrets(`${text}\n${line('return 1', 99)}`)).toBe(`${line(HIDDEN, 9)}\n${line('return 1', 99)}`)
})

test.each([
  'KEY = b"#"',
  'jwtKey := []byte("#")',
  "sessionKey = Buffer.from('#', 'hex')",
  'SECRET = """#"""',
  "IDENTIFIED BY '#';",
])('hides the secret in %s', (line) => {
  const secret = 'Xk5Esw2pSNd7reuoAVIa7ZIc'
  expect(hideSecrets(`SIGNING_${line.replace('#', secret)}`)).not.toContain(secret)
})

test('masks malicious text in reasonable time', () => {
  // CPU time doesn't depend on what else the machine is doing.
  const start = process.cpuUsage()
  const names = ['eyJ', 'token-', 'TOKEN', 'a.', "token='a", 'a://a:', armour('BEGIN'), 'Ab1/']
  for (const part of [...names, 'Cookie: a=', 'mysql -p', 'user=a,', 'PASSWORD=', 'token: |\n  ', "auth=('a', "])
    hideSecrets(part.repeat(50_000 / part.length))
  hideSecrets(`${armour('BEGIN')}\nNote: `.repeat(15_000))
  hideSecrets(`password${' '.repeat(50_000)}!`)
  hideSecrets(`${armour('BEGIN')}${`\n+${' '.repeat(100)}12 | ${' '.repeat(100)}`.repeat(20)}`.repeat(500))
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(10_000)
})
