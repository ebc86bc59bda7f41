import { type OpRule, type Pack, quoted } from '../contract.ts'

const LONGEST_PATH = 40

/** Returns "filesystem" for an expression that is neither a path nor a variable with a name of its own. */
function fileName(argument: string, line: string): string {
  const name = argument.trim().replace(/^['"`]|['"`]$/g, '')
  if (!/^[\w.$/~@:\\-]+$/.test(name)) return 'filesystem'
  // `paths.map((p) => unlink(p))`
  if (/^[\w$]+$/.test(name) && new RegExp(`(?<![\\w$.])${quoted(name)}\\s*\\)?\\s*=>`).test(line)) return 'filesystem'
  return name.length > LONGEST_PATH ? `${name.slice(0, LONGEST_PATH)}…` : name
}

function fileVerb(call: string): string {
  if (/unlink|rm/.test(call)) return 'DELETE'
  if (call.startsWith('append')) return 'APPEND'
  if (call.startsWith('rename')) return 'MOVE'
  return call.startsWith('mkdir') ? 'MKDIR' : 'WRITE'
}

// `async rename(path)` declares a function, and "results to fetch (10 by default)" is text. This follows the name, because
// looking back from every character takes long.
const isCalled = (names: string) =>
  String.raw`(?<!(?:[.\w$]|\b(?!(?:await|case|do|else|in|new|of|return|typeof|void|yield)\b)[\w']+\s+)(?:${names}))`
// `rename(path: string) {` also declares a function.
const CALL = String.raw`\s*\((?!\s*(?:@|[\w$]+\??:|\):|[^()]*\)\s*\{\s*$))`
const FILE_METHODS =
  'writeFile|writeFileSync|appendFile|appendFileSync|createWriteStream|unlink|unlinkSync|rmSync|rename|renameSync|mkdir|mkdirSync|copyFile|copyFileSync'
const PATHS = String.raw`${CALL}([^,)]*)(?:,\s*([^,)]*))?`

const fileOp = {
  kind: 'file',
  target: ({ 1: method = '', 2: first = '', 3: second = '', input }: RegExpExecArray) => {
    const written = method.startsWith('copy') && !first.includes('(') ? second : first
    return `file:${fileName(written, input)}`
  },
  verb: (match: RegExpExecArray) => fileVerb(match[1] ?? ''),
} as const

const METHODS = 'get|post|put|patch|delete|head|options|request|stream'
const CLIENT = String.raw`(?<!\.)\bhttps?\.request|\b(?:axios|got|ky|httpClient)\.(?:${METHODS})|\b(?:window|globalThis|self)\.fetch`
const SENDS = `(?:${CLIENT}|(?:fetch|axios|got|ky)${isCalled('fetch|axios|got|ky')})(?:<[^()]{0,200}>)?${CALL}`
const URL = String.raw`\s*['"\`]?https?://(?:[^/'"\`\s$@]*@)?([^/'"\`\s$?#]+)(?=[/'"\`?#\s]|$)`
// A path without a host belongs to the application itself, also in `fetch(withBase('/orders'))` and `fetch('api/orders')`.
const OWN_PATH = String.raw`['"\`](?!\$\{|\w+:)`

const httpVerb = ([call]: RegExpExecArray) =>
  /\.(get|post|put|patch|delete)\b/i.exec(call)?.[1]?.toUpperCase() ?? 'CALL'

// Browsers mostly request their own server, at an address that only the running code knows.
const BROWSER_CODE = [
  String.raw`(?<![.\w$])(?:window|navigator)\.`,
  String.raw`\blocalStorage\b|\bServiceWorker|\bimport\.meta\.env\b`,
  String.raw`\bdocument\.(?:body|cookie|createElement|getElementById|querySelector)\b`,
  String.raw`\bfrom\s*['"](?:@angular/|@?(?:[\w-]+/)?(?:react|preact|vue|svelte|solid-js|swr)\b)`,
]
const NO_BROWSER = new RegExp(String.raw`^(?![\s\S]*(?:${BROWSER_CODE.join('|')}))`)

/** Returns a pattern for texts that import a module. Its name may be in other strings, too. */
const importing = (module: string) =>
  new RegExp(String.raw`(?:\bfrom|\bimport|\brequire\(|\bimport\()\s*(['"])${module}\1`)

const ops: OpRule[] = [
  // Caches and storage clients have methods with these names, too.
  {
    ...fileOp,
    re: new RegExp(String.raw`\.(?<=\b(?:fs\w*|\w*F[sS]|promises|\w*[fF]ileSystem|Deno)\.)(${FILE_METHODS})${PATHS}`),
  },
  {
    ...fileOp,
    re: new RegExp(`(${FILE_METHODS})${isCalled(FILE_METHODS)}${PATHS}`),
    texts: importing(String.raw`(?:[^'"\n]*[/:-])?fs(?:[/-][^'"\n]*)?`),
  },
  {
    kind: 'external',
    re: new RegExp(SENDS + URL),
    target: (match) => `http:${match[1]}`,
    verb: httpVerb,
  },
  {
    kind: 'external',
    re: new RegExp(String.raw`${SENDS}(?!${URL}|\s*(?:[\w$.]+\(\s*)?${OWN_PATH})`),
    target: ([call]) => `http:${call.startsWith('httpClient') ? 'internal client' : 'external'}`,
    verb: httpVerb,
    texts: NO_BROWSER,
  },
  {
    kind: 'external',
    re: new RegExp(String.raw`request${isCalled('request')}${CALL}(?!\s*${OWN_PATH})(?:${URL})?`),
    target: (match) => `http:${match[1] ?? 'external'}`,
    verb: () => 'CALL',
    // Many applications have a function of this name.
    texts: importing('(?:request(?:-promise(?:-native)?)?|undici)'),
  },
]

export const node: Pack = {
  id: 'typescript/node',
  name: 'Node.js',
  libraries: { axios: ['axios', 'http'], got: ['got', 'http'] },
  ops,
}
