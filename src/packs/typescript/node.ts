import type { OpRule, Pack } from '../contract.ts'

const LONGEST_PATH = 40

/** Returns "filesystem" for an expression that is neither a path nor a variable. */
function fileName(argument: string): string {
  const name = argument.trim().replace(/^['"`]|['"`]$/g, '')
  if (!/^[\w.$/~@:\\-]+$/.test(name)) return 'filesystem'
  return name.length > LONGEST_PATH ? `${name.slice(0, LONGEST_PATH)}…` : name
}

function fileVerb(call: string): string {
  if (/unlink|rm/.test(call)) return 'DELETE'
  if (call.startsWith('append')) return 'APPEND'
  if (call.startsWith('rename')) return 'MOVE'
  return call.startsWith('mkdir') ? 'MKDIR' : 'WRITE'
}

const ops: OpRule[] = [
  {
    kind: 'file',
    // Caches and storage clients have methods with these names, too.
    re: /\b(?<!(?:redis|cache|kv|client|storage|s3|bucket|pipeline|multi)\w*\.)(writeFile|writeFileSync|appendFile|appendFileSync|createWriteStream|unlink|unlinkSync|rmSync|rename|renameSync|mkdir|mkdirSync|copyFile)\s*\(([^,)]*)/,
    target: (match) => `file:${fileName(match[2] ?? '')}`,
    verb: (match) => fileVerb(match[1] ?? ''),
  },
  {
    kind: 'external',
    // A path without a host belongs to the application itself, and a `fetch` of another object may load anything.
    re: /\b((?:fetch|request)(?<!(?<!\b(?:window|globalThis|https?))\.\w+)|(?:axios|got|ky)(?:\.\w+)?|httpClient\.\w+)\s*\((?!\s*['"`]\/)(?:\s*['"`]?https?:\/\/(?:[^/'"`\s$@]*@)?([^/'"`\s$]+))?/,
    target: (match) => `http:${match[2] ?? (match[1]?.startsWith('httpClient') ? 'internal client' : 'external')}`,
    verb: (match) => /\.(get|post|put|patch|delete)$/i.exec(match[1] ?? '')?.[1]?.toUpperCase() ?? 'CALL',
  },
]

export const node: Pack = {
  id: 'typescript/node',
  name: 'Node.js',
  libraries: { axios: ['axios', 'http'], got: ['got', 'http'] },
  ops,
}
