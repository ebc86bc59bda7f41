import type { OpRule, Pack } from '../../contract.ts'
import { sqlc as example } from '../examples/sqlc.ts'

type Query = { verb: string; table: string; kind: 'write' | 'read' }

// Queries of the repository that was read last. The rules are constants, and look them up here.
let textsOf: () => readonly string[] = () => []
let known: ReadonlyMap<string, Query> | undefined

/**
 * `texts` returns the texts of the `.sql` files. It is only called for the first line of Go, because most repositories
 * have no queries.
 */
export function readQueries(texts: () => readonly string[]): void {
  textsOf = texts
  known = undefined
}

function queries(): ReadonlyMap<string, Query> {
  known ??= new Map(textsOf().flatMap(queriesIn))
  return known
}

const BLOCK = /^(?=--[ \t]*name:)/m
const HEADING = /^--[ \t]*name:[ \t]*(\w+)[ \t]+:\w+[ \t]*$/m
const TABLE = String.raw`\s+(?:"?\w+"?\.)?"?(\w+)`
// The UPDATE in `SELECT … FOR UPDATE` doesn't write.
const WRITE = new RegExp(String.raw`(?<!\bFOR\s+(?:NO\s+KEY\s+)?)\b(INSERT\s+INTO|UPDATE|DELETE\s+FROM)${TABLE}`, 'i')
const READ = new RegExp(String.raw`\bFROM${TABLE}`, 'i')

function queriesIn(text: string): [string, Query][] {
  return text.split(BLOCK).flatMap((block): [string, Query][] => {
    const heading = HEADING.exec(block)
    if (heading?.index !== 0) return []
    const [, name = ''] = heading
    const statement = block.replace(/--.*/g, '')
    const [, keywords = '', written] = WRITE.exec(statement) ?? []
    if (written) return [[name, { verb: keywords.replace(/\s.*/s, '').toUpperCase(), table: written, kind: 'write' }]]
    const [, table] = READ.exec(statement) ?? []
    return table ? [[name, { verb: 'SELECT', table, kind: 'read' }]] : []
  })
}

/** Matches calls of generated methods: `q.CreateOrder(ctx, order)`. */
class Queries {
  private readonly kind: Query['kind']
  private compiled: { of?: ReadonlyMap<string, Query>; pattern?: RegExp } = {}

  constructor(kind: Query['kind']) {
    this.kind = kind
  }

  exec(text: string): RegExpExecArray | null {
    const of = queries()
    if (this.compiled.of !== of) this.compiled = { of, pattern: this.pattern(of) }
    return this.compiled.pattern?.exec(text) ?? null
  }

  private pattern(of: ReadonlyMap<string, Query>): RegExp | undefined {
    const names = [...of].filter(([, { kind }]) => kind === this.kind).map(([name]) => name)
    return names.length ? new RegExp(String.raw`\.(${names.join('|')})\(\s*\w`) : undefined
  }
}

const called = (kind: Query['kind']): OpRule => ({
  kind,
  re: new Queries(kind),
  target: ([, name = '']) => `table:${queries().get(name)?.table}`,
  verb: ([, name = '']) => queries().get(name)?.verb ?? '',
  sql: true,
  goesBy: () => JSON.stringify([...queries()]),
})

const CONFIG = /(?:^|\/)sqlc\.(?:ya?ml|json)$/
const OUTPUT = /\bout["']?\s*:\s*["']?([\w./-]+)/g

export const sqlc: Pack = {
  id: 'go/data/sqlc',
  name: 'sqlc',
  libraries: { 'github.com/sqlc-dev/sqlc': ['sqlc', 'database'], 'github.com/kyleconroy/sqlc': ['sqlc', 'database'] },
  markers: [[CONFIG, 'sqlc', 'database']],
  ops: [called('write'), called('read')],
  generated: { configs: CONFIG, outputs: (text) => [...text.matchAll(OUTPUT)].map(([, path = '']) => path) },
  example: { data: [example] },
}
