import { once, oncePer } from '../../../common/once.ts'
import type { LanguageId } from '../../../common/records/profile.ts'
import type { Declared, InstanceRule } from '../../packs/contract.ts'
import { appliesTo, INSTANCES } from '../../packs/registry.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { NO_EFFECT_LINE } from '../text/comment-lines.ts'
import { LONGEST_LINE } from '../text/lines.ts'

/** A write to a table through a variable that holds one of its rows. */
export interface RowWrite {
  /** The line that creates, edits, saves or deletes the row. */
  line: number
  /** The model class, as spelled in the code. */
  model: string
  fn: string
  verb: 'INSERT' | 'UPDATE' | 'DELETE'
}

/** A row in a variable: its model, what saving it does, and the rules that tell how it is saved and deleted. */
interface Row extends Pick<RowWrite, 'model' | 'verb'> {
  rules: readonly InstanceRule[]
}

// `order.total = 1`, `await order.save()`
const ON_ROW = /^\s*(?:(?:await|return)\s+)*(\w+)\.\w+\s*(?:(\()|(?:\*\*|\/\/|[-+*/%|&])?=(?!=))/
const LOOP =
  /^\s*(?:async\s+)?for\s*\(?\s*(?:const\s+|let\s+|var\s+|\w+\s*,\s*(?=\w+\s*:=))?(\w+)\s+(?:in|of|:=\s*range)\s+(\w+)\s*\)?\s*[:{]?\s*$/
const REASSIGN = /^\s*(?:const\s+|let\s+|var\s+)?(\w+)\s*(?::[^=]*)?=(?![=>])/
// `const order = await this.getOrder(id)`
const RESULT = /^\s*(?:const\s+|let\s+|var\s+)?(\w+)\s*(?::[^=]*)?=\s*(?:await\s+)?(?:\w+\.)?(\w+)\(/
const RETURNS = /^\s*return\s+(.*)/
// `//=` doesn't start a comment: it is an operator in Python.
const TRAILING_COMMENT = /\s(?:#|\/\/(?!=)).*/

/** Returns the first write of each kind to each model, for each function. Lines that `counts` rejects are skipped. */
export function rowWrites(
  content: string,
  functions: () => readonly Declared[],
  language: LanguageId,
  counts: (line: number) => boolean = () => true,
): RowWrite[] {
  const rules = INSTANCES.filter((rule) => appliesTo(rule, language) && rule.sign.test(content))
  if (rules.length === 0) return []
  const fns = functions()
  const lines = content.split('\n').map((line) => (line.length > LONGEST_LINE ? '' : line))
  const bodies = fns.map(({ name, line }, index) => {
    let next = index + 1
    while (fns[next]?.line === line) next++
    return { name, line, body: lines.slice(line - 1, (fns[next]?.line ?? lines.length + 1) - 1) }
  })
  const given = once(() => rowsGiven(bodies, rules))
  return bodies.flatMap(({ name, line, body }) => {
    // A fast check that skips most functions, because looking for rows is much slower.
    if (!body.some((text) => rules.some(({ sign }) => sign.test(text)))) return []
    const writes = writesIn(
      body.map(withoutComment),
      rules,
      given(),
      () => classAround(lines, line),
      (at) => counts(line + at),
    )
    return writes.map(({ at, model, verb }) => ({ line: line + at, model, verb, fn: name }))
  })
}

/** By function name: the row that the function returns, for example with `return Order.findById(id)`. */
function rowsGiven(
  functions: readonly { name: string; body: readonly string[] }[],
  rules: readonly InstanceRule[],
): Map<string, Row> {
  return new Map(
    functions.flatMap(({ name, body }) => {
      const given = body.flatMap((line) => RETURNS.exec(withoutComment(line))?.[1] ?? [])
      return given.flatMap((row) => [...rowsIn(`${memberName(name)} = ${row}`, rules)])
    }),
  )
}

const withoutComment = (line: string): string => (NO_EFFECT_LINE.test(line) ? '' : line.replace(TRAILING_COMMENT, ''))

/** A write to a row. `at` is the index of its line in the function. */
interface Write extends Row {
  at: number
  name: string
}

function writesIn(
  body: readonly string[],
  rules: readonly InstanceRule[],
  given: ReadonlyMap<string, Row>,
  own: () => string | undefined,
  counts: (at: number) => boolean,
): Write[] {
  const unexplained = rowsByName(body, rules, own)
  const rows = new Map(unexplained)
  const writes: Write[] = []
  for (const [at, line] of body.entries()) {
    const write = writeOn(line, rows)
    const [, each = '', all = ''] = LOOP.exec(line) ?? []
    const listed = rows.get(all)
    if (write) writes.push({ ...write, at })
    else if (listed) rows.set(each, listed)
    else {
      const [, name = '', called = ''] = RESULT.exec(line) ?? []
      const row = given.get(called)
      const held = row ? [[name, row] as const] : rowsIn(line, rules)
      const [, again = ''] = REASSIGN.exec(line) ?? []
      rows.delete(again)
      if (unexplained.has(again)) rows.set(again, unexplained.get(again)!)
      for (const [name, row] of held) {
        rows.set(name, row)
        if (row.verb === 'INSERT') writes.push({ ...row, name, at })
      }
    }
  }
  const found = new Map<string, Write>()
  for (const write of writes) {
    const { at, name, model, verb, rules } = write
    const key = `${verb} ${model}`
    if (found.has(key) || !counts(at)) continue
    const stores = storing(rules, name)
    if (verb === 'DELETE' || body.slice(at).some(stores)) found.set(key, write)
  }
  return [...found.values()]
}

/** Returns a function that checks whether a line saves the row. */
function storing(rules: readonly InstanceRule[], name: string): (line: string) => boolean {
  const saves = rules.map((rule) => rule.saves(name))
  return (line) => saves.some((pattern) => pattern.test(line))
}

/** Returns the write if a line sets a field of a row, saves it or deletes it. */
function writeOn(line: string, rows: ReadonlyMap<string, Row>): Omit<Write, 'at'> | undefined {
  const [, name = '', isCall] = ON_ROW.exec(line) ?? []
  const row = rows.get(name)
  if (!row) return undefined
  if (isCall && row.rules.some(({ removes }) => removes?.(name).test(line))) return { ...row, name, verb: 'DELETE' }
  return isCall && !storing(row.rules, name)(line) ? undefined : { ...row, name }
}

const SAVES_ITSELF = /^\s*(?:(?:await|return)\s+)*(\w+)\.(?:a?save|a?delete|update)\(/

/**
 * Returns the rows that a function saves without loading or creating them. `this` belongs to the class around the
 * function; other variables are assumed to be named after their model.
 */
function rowsByName(
  body: readonly string[],
  rules: readonly InstanceRule[],
  own: () => string | undefined,
): Map<string, Row> {
  const storing = rules.filter(({ byThemselves }) => byThemselves)
  const names = storing.length > 0 ? body.flatMap((line) => SAVES_ITSELF.exec(line)?.[1] ?? []) : []
  const models = names.map((name) => [name, /^(?:this|self)$/.test(name) ? own() : name] as const)
  return new Map(models.flatMap(([name, model]) => (model ? [[name, { model, verb: 'UPDATE', rules: storing }]] : [])))
}

const CLASS = /^\s*(?:export\s+)?(?:default\s+)?(?:abstract\s+)?class\s+(\w+)/

function classAround(lines: readonly string[], line: number): string | undefined {
  const indentOf = (text: string) => text.search(/\S|$/)
  const indent = indentOf(lines[line - 1] ?? '')
  return indent === 0
    ? undefined
    : CLASS.exec(lines.slice(0, line - 1).findLast((text) => text.trim() && indentOf(text) < indent) ?? '')?.[1]
}

/** Returns the rule's patterns with the `g` flag, and what saving a matching row does. */
const patternsOf = oncePer(({ loads, makes = [] }: InstanceRule) => {
  const everywhere = (patterns: readonly RegExp[], verb: Row['verb']) =>
    patterns.map((pattern) => ({ pattern: new RegExp(pattern, 'g'), verb }))
  return [...everywhere(loads, 'UPDATE'), ...everywhere(makes, 'INSERT')]
})

/** Returns the rows that a line loads or creates, by variable. */
function rowsIn(line: string, rules: readonly InstanceRule[]): Map<string, Row> {
  const rows = new Map<string, Row>()
  // A fast check: all patterns for rows need one of these.
  if (!/[=:)]|\b(?:in|var)\b/.test(line)) return rows
  for (const rule of rules)
    for (const { pattern, verb } of patternsOf(rule)) {
      pattern.lastIndex = 0
      for (let match = pattern.exec(line); match; match = pattern.exec(line)) {
        const { name = '', model = '' } = match.groups ?? {}
        const row = rows.get(name)
        rows.set(name, { model, verb, rules: row?.model === model ? [...row.rules, rule] : [rule] })
      }
    }
  return rows
}
