import type { LanguageId } from '../../../common/records/profile.ts'
import type { Declared, InstanceRule } from '../../packs/contract.ts'
import { appliesTo, INSTANCES } from '../../packs/registry.ts'
import { NO_EFFECT_LINE } from '../text/comment-lines.ts'
import { LONGEST_LINE } from '../text/lines.ts'

/** A field set on a loaded row that the same function later saves. */
export interface FieldWrite {
  /** The line that sets the field. */
  line: number
  /** The model class, as written. */
  model: string
  fn: string
}

/** What a variable holds, and the ways in which that is saved. */
interface Row {
  model: string
  saves: readonly InstanceRule['saves'][]
}

const FIELD = /^\s*(\w+)\.\w+\s*(?:\*\*|\/\/|[-+*/%|&])?=(?!=)/
const LOOP =
  /^\s*(?:async\s+)?for\s*\(?\s*(?:const\s+|let\s+|var\s+|\w+\s*,\s*(?=\w+\s*:=))?(\w+)\s+(?:in|of|:=\s*range)\s+(\w+)\s*\)?\s*[:{]?\s*$/
const REASSIGN = /^\s*(?:const\s+|let\s+|var\s+)?(\w+)\s*(?::[^=]*)?=(?![=>])/
// Python divides with two slashes.
const TRAILING_COMMENT = /\s(?:#|\/\/(?!=)).*/

/** The first write of each model in each function; with `counts`, only the lines that it names are looked at for one. */
export function fieldWrites(
  content: string,
  fns: readonly Declared[],
  language: LanguageId,
  counts: (line: number) => boolean = () => true,
): FieldWrite[] {
  const rules = INSTANCES.filter((rule) => appliesTo(rule, language))
  if (rules.length === 0 || fns.length === 0) return []
  const lines = content.split('\n').map((line) => (line.length > LONGEST_LINE ? '' : line))
  return fns.flatMap(({ name, line }, index) => {
    let next = index + 1
    while (fns[next]?.line === line) next++
    const body = lines.slice(line - 1, (fns[next]?.line ?? lines.length + 1) - 1)
    // Most functions set no field at all, and looking for loaded rows takes much longer than this.
    if (!body.some((text) => FIELD.test(text))) return []
    const writes = writesIn(body.map(codeOf), rules, (at) => counts(line + at))
    return writes.map(({ at, model }) => ({ line: line + at, model, fn: name }))
  })
}

const codeOf = (line: string): string => (NO_EFFECT_LINE.test(line) ? '' : line.replace(TRAILING_COMMENT, ''))

/** The first saved field of each model, by the line's place in the function. */
function writesIn(
  body: readonly string[],
  rules: readonly InstanceRule[],
  counts: (at: number) => boolean,
): { at: number; model: string }[] {
  const rows = new Map<string, Row>()
  const set: (Row & { at: number; name: string })[] = []
  for (const [at, line] of body.entries()) {
    const [, owner = ''] = FIELD.exec(line) ?? []
    const [, each = '', all = ''] = LOOP.exec(line) ?? []
    const row = rows.get(owner)
    const listed = rows.get(all)
    if (row) set.push({ ...row, at, name: owner })
    else if (listed) rows.set(each, listed)
    else {
      const loaded = loadedIn(line, rules)
      rows.delete(REASSIGN.exec(line)?.[1] ?? '')
      for (const [name, found] of loaded) rows.set(name, found)
    }
  }
  const written = new Map<string, number>()
  for (const { at, name, model, saves } of set) {
    if (written.has(model) || !counts(at)) continue
    const stores = saves.map((save) => save(name))
    if (body.slice(at + 1).some((line) => stores.some((store) => store.test(line)))) written.set(model, at)
  }
  return Array.from(written, ([model, at]) => ({ at, model }))
}

/** The variables that a line loads rows into. */
function loadedIn(line: string, rules: readonly InstanceRule[]): Map<string, Row> {
  const rows = new Map<string, Row>()
  for (const { loads, saves } of rules)
    for (const load of loads)
      for (const { groups } of line.matchAll(new RegExp(load, 'g'))) {
        const { name = '', model = '' } = groups ?? {}
        const row = rows.get(name)
        rows.set(name, { model, saves: row?.model === model ? [...row.saves, saves] : [saves] })
      }
  return rows
}
