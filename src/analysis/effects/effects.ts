import { effectFacts } from '../../../common/effect-kinds.ts'
import { once } from '../../../common/once.ts'
import type { DiffHunk, DiffLine } from '../../../common/records/diff.ts'
import type { EffectOp } from '../../../common/records/findings.ts'
import type { EffectKind, LanguageId } from '../../../common/records/profile.ts'
import type { Declared, OpRule, Syntax } from '../../packs/contract.ts'
import { functionsOf, languageOf, mayHaveEffect } from '../../packs/registry.ts'
import { NO_CODE } from '../../packs/shared/code.ts'
import { appliedPart } from '../../packs/shared/migrations.ts'
import { DATA, isProse, VENDORED } from '../../packs/shared/project.ts'
import type { ChangedFile, Run } from '../reading/run.ts'
import type { ConfigOp, ConfigOps } from '../rules/config.ts'
import { endOfBody } from '../text/bodies.ts'
import { NO_EFFECT_LINE } from '../text/comment-lines.ts'
import { textBefore } from '../text/docstrings.ts'
import { withoutForm } from '../text/edits.ts'
import { LONGEST_LINE, quoteLine } from '../text/lines.ts'
import { MARKUP } from '../text/source-files.ts'
import { isBrowserCode } from './browser-code.ts'
import { markEdited, markMoved } from './edited-effects.ts'
import { rowWrites } from './row-writes.ts'
import { editedStatements } from './statements.ts'
import { isKnownTable, isQuery, isTable, type TableNames, tableRef } from './tables.ts'

export interface LineEffect {
  kind: EffectKind
  /** As returned by the rule, so a table's name isn't converted to its key yet. */
  target: string
  verb: string
  /** The target isn't named by SQL, so it may not be a table. */
  guessed?: true
  /** Copied from the rule. */
  weak?: OpRule['weak']
}

const words = (list: string) => new Set(list.split(' '))
// Names that a weak rule could mistake for tables. Case matters: a class `Item` may well have a table.
const NO_TABLES = words('this it res req ctx item data self list form cache tx prisma db request response')
const BUILT_IN = words('map set object array promise date math json reflect buffer error number string symbol url intl')

function isNoTable(target: string): boolean {
  const name = target.slice('table:'.length)
  return target.startsWith('table:') && (NO_TABLES.has(name) || BUILT_IN.has(name.toLowerCase()))
}

// Other files, such as templates of mails, are read as JavaScript, but only contain text and perhaps SQL.
const CODE = /\.(?:[cm]?[jt]sx?|vue|svelte|astro|py|go)$/

/** Returns those of the op rules for a language that apply to a file. */
export const rulesFor = (path: string, text: string, ops: readonly ConfigOp[]): readonly ConfigOp[] =>
  ops.flatMap((rule) => {
    const { re, texts, language } = rule
    if (language && !CODE.test(path)) return []
    if (!texts) return rule
    // Few lines match, so the text is only searched when one does.
    const counts = once(() => texts.test(text))
    return {
      ...rule,
      re: {
        source: re.source,
        exec(line: string) {
          const match = re.exec(line)
          return match && counts() ? match : null
        },
      },
    }
  })

/**
 * Returns the op rules that match a line, in order. A repository's own rule replaces the built-in ones of its kind.
 * Nothing matches lines over `LONGEST_LINE`.
 */
export function rulesOn(text: string, rules: readonly ConfigOp[]): { rule: ConfigOp; match: RegExpExecArray }[] {
  const found: { rule: ConfigOp; match: RegExpExecArray }[] = []
  if (text.length > LONGEST_LINE) return found
  const isWorthTrying = mayHaveEffect(text)
  for (const rule of rules) {
    // The repository's own rules come first. They may look for anything, so they are tried on every line.
    if (!rule.custom && !isWorthTrying) break
    if (!rule.custom && found.some((other) => other.rule.custom && other.rule.kind === rule.kind)) continue
    const match = rule.re.exec(text)
    if (match) found.push({ rule, match })
  }
  return found
}

/** Returns the effects of a line. The first rule that finds a target wins. */
export function detectOps(text: string, rules: readonly ConfigOp[]): LineEffect[] {
  const effects = new Map<string, LineEffect>()
  for (const { rule, match } of rulesOn(text, rules)) {
    const target = rule.target(match)
    if (effects.has(target) || (rule.weak && isNoTable(target))) continue
    const { kind, sql, weak } = rule
    effects.set(target, { kind, target, verb: rule.verb(match), ...(!sql && { guessed: true }), ...(weak && { weak }) })
  }
  return [...effects.values()]
}

/** Returns a function that makes the current finding depend on the op rules of a language. */
export const seeingRules = ({ findings, config }: Pick<Run, 'findings' | 'config'>) =>
  findings.source('rules', (id) => config.ops[id as LanguageId].map(({ goesBy }) => goesBy?.() ?? '').join('\n'))

/** Sets the functions and effects of all reviewed files. */
export function findEffects(run: Run, tables: TableNames): void {
  const { findings, config } = run
  const seeTables = findings.source('tables', () =>
    JSON.stringify([
      [...tables.spellings],
      Array.from(tables.sources, ([key, sources]) => [key, ...sources]),
      [...tables.aliases],
      [...tables.created],
    ]),
  )
  const seeRules = seeingRules(run)
  for (const [at, file] of run.reviewed.entries()) {
    const { path, layer } = file
    file.fns = run.known(path, functionsOf)
    if (!isProse(path) && !DATA.test(path) && !VENDORED.test(path)) {
      const ops = findings.keep(`effects ${layer} ${path}`, () => {
        run.seeChange(path)
        seeTables('')
        seeRules(languageOf(path).id)
        return effectsOf(file, config.ops, tables)
      })
      // Web clients mostly request their own server, at an address that only the running code knows. `Order.create()` is
      // such a request, too, even if there is a table with this name. Only SQL shows that the client has a database.
      const mayBeOwn = ops.some((op) => isToUnknownHost(op) || isOnTable(op))
      const isBrowser = mayBeOwn && isBrowserCode(run, path)
      file.ops = ops.filter((op) => {
        if (isToUnknownHost(op)) return !isBrowser && !MARKUP.test(path)
        return !isBrowser || !isOnTable(op) || SQL.test(file.content)
      })
    }
    run.report({ step: 1, done: at + 1, total: run.reviewed.length })
  }
  markMoved(run.reviewed)
}

const SQL = /\b(?:SELECT|INSERT|DELETE|UPDATE|CREATE TABLE)\s/

const isOnTable = ({ target }: EffectOp): boolean => target.startsWith('table:')

const isToUnknownHost = ({ target }: EffectOp): boolean => target === 'http:external'

function effectsOf(changed: ChangedFile, ops: ConfigOps, tables: TableNames): EffectOp[] {
  const file = { ...changed, hunks: withoutForm(changed) }
  const fnAt = functionAround(file)
  // A removed line may use a variable or an import that was removed with it.
  const removed = file.hunks.flatMap(({ lines }) => lines.flatMap(({ t, text }) => (t === '-' ? text : [])))
  const before = `${removed.join('\n')}\n${file.content}`
  const rules = rulesFor(file.path, before, ops[languageOf(file.path).id])
  const onLines = lineOps(file, before, rules, tables, fnAt)
  const onRows = [...onLines, ...rowOps({ ...file, ops: onLines }, tables)]
  const onStatements = statementOps({ ...file, ops: onRows }, rules, tables, fnAt)
  const all = [...markEdited(onRows, file.hunks), ...onStatements]
  // Nothing runs the part that reverts a migration, unless something goes wrong.
  const appliedLines = (text: string) => {
    const applied = appliedPart(text, file.path)
    return applied.length === text.length ? Infinity : applied.split('\n').length
  }
  const last = {
    added: appliedLines(file.content),
    removed: once(() => appliedLines(textBefore(file.content, changed.hunks))),
  }
  return all.filter(({ change, line }) => line < (change === 'added' ? last.added : last.removed()))
}

/** Returns the name of the innermost function around a line; null if there is none. */
type FunctionAt = (line: number) => string | null

function functionAround({ content, fns }: Pick<ChangedFile, 'content' | 'fns'>): FunctionAt {
  const lines = once(() => content.split('\n'))
  const ends = new Map<Declared, number>()
  const endOf = (fn: Declared) => {
    const end = ends.get(fn) ?? endOfBody(lines(), fn.line)
    ends.set(fn, end)
    return end
  }
  return (line) => fns.findLast((fn) => fn.line <= line && line < endOf(fn))?.name ?? null
}

function lineOps(
  { path, content, layer, hunks }: ChangedFile,
  before: string,
  rules: readonly ConfigOp[],
  tables: TableNames,
  fnAt: FunctionAt,
): EffectOp[] {
  const refs = new Map<string, ReturnType<typeof tableRef>>()
  const texts = { '+': content, '-': before }
  const refOf = (name: string, side: keyof typeof texts) => {
    const ref = refs.get(side + name) ?? tableRef(name, texts[side], tables)
    refs.set(side + name, ref)
    return ref
  }
  return hunks.flatMap((hunk) =>
    hunk.lines.flatMap((line, at) => {
      const { t } = line
      if (t === ' ' || line.text.length > LONGEST_LINE) return []
      if (!path.endsWith('.sql') && NO_EFFECT_LINE.test(line.text)) return []
      if (CHAINED.test(line.text) && HASH.test(startOfChain(hunk, at))) return []
      const joined = withArguments(hunk, at)
      const effects = detectOps(withoutRemark(joined, languageOf(path).syntax), rules)
      // `orders = list(` has the effect of its argument, which the next line shows.
      const shown = joined === line.text || effects.length === 0 ? [] : detectOps(hunk.lines[at + 1]!.text, rules)
      const own = effects.filter(({ target, verb }) => !shown.some((op) => op.target === target && op.verb === verb))
      return own.flatMap(({ kind, target, verb, guessed, weak }): EffectOp[] => {
        if (layer === 'schema' && effectFacts(kind).reaches !== 'setting') return []
        const table = target.startsWith('table:') ? target.slice('table:'.length) : undefined
        const named = table === undefined ? { target } : refOf(table, t)
        if (table && !guessed && isQuery(table, texts[t], tables)) return []
        if (guessed && !isTable(named.target, tables)) return []
        if (weak && !isRealTable(named.target, tables, weak)) return []
        return [{ kind, ...named, verb, file: path, ...placeOf(line, fnAt), code: quoteLine(line.text) }]
      })
    }),
  )
}

// `https://` begins no comment, even if its string started on an earlier line.
const REMARK = { script: /(?:^|[\s;,(){}])\/\//, python: /(?:^|\s)#/ }

/** Removes the comment at the end of a line of code. */
function withoutRemark(line: string, syntax: Syntax): string {
  if (!REMARK[syntax].test(line)) return line
  const isRemark = (part: string, at: number) =>
    REMARK[syntax].test(line.slice(Math.max(0, at - 1), at) + part.slice(0, 2))
  return line.replace(NO_CODE[syntax], (part, at: number) => (isRemark(part, at) ? '' : part))
}

const CHAINED = /^\s*\./
// A hash has a method `update`, like a query.
const HASH = /\bcreateH(?:ash|mac)\(/

/** Returns the line on which a chain of calls begins. */
function startOfChain({ lines }: DiffHunk, at: number): string {
  const { t } = lines[at] as DiffLine
  const above = lines.slice(0, at).filter((line) => line.t === t || line.t === ' ')
  return above.findLast(({ text }) => !CHAINED.test(text))?.text ?? ''
}

/** Returns a line, together with the next one if that starts the arguments of its call. */
function withArguments({ lines }: DiffHunk, at: number): string {
  const { t, text } = lines[at] as DiffLine
  const next = lines[at + 1]
  const joined = next?.t === t && /\(\s*$/.test(text) ? text + next.text.trim() : text
  return joined.length > LONGEST_LINE ? text : joined
}

function placeOf({ t, newNo, oldNo }: DiffLine, fnAt: FunctionAt): Pick<EffectOp, 'line' | 'fn' | 'change'> {
  return t === '+'
    ? { line: newNo ?? 0, fn: fnAt(newNo ?? 0), change: 'added' }
    : { line: oldNo ?? 0, fn: null, change: 'removed' }
}

const isRealTable = (target: string, tables: TableNames, weak?: OpRule['weak']): boolean =>
  isKnownTable(target, tables, weak) || (typeof weak !== 'string' && tables.created.has(target))

/** Returns the effects of edited multi-line statements on tables, unless a changed line already shows them. */
function statementOps(
  { path, content, layer, hunks, ops }: ChangedFile,
  rules: readonly ConfigOp[],
  tables: TableNames,
  fnAt: FunctionAt,
): EffectOp[] {
  if (layer === 'schema' || !content || path.endsWith('.sql')) return []
  const found: EffectOp[] = []
  for (const { text, wasThere, line, oldLine, code, oldCode } of editedStatements(
    content,
    hunks,
    languageOf(path).syntax,
  )) {
    for (const { kind, target, verb, guessed, weak } of detectOps(text, rules)) {
      const table = target.startsWith('table:') ? target.slice('table:'.length) : undefined
      if (table === undefined || (!guessed && isQuery(table, content, tables))) continue
      const op = {
        kind,
        ...tableRef(table, content, tables),
        verb,
        file: path,
        ...(wasThere && { isEdited: true as const }),
      }
      if ((guessed || weak) && !isRealTable(op.target, tables, weak)) continue
      const add = (place: Pick<EffectOp, 'line' | 'fn' | 'change' | 'code'>) => {
        const isSame = (each: EffectOp) =>
          each.change === place.change && each.verb === verb && each.target === op.target && each.fn === place.fn
        if (![...ops, ...found].some(isSame)) found.push({ ...op, ...place })
      }
      if (wasThere) add({ line: oldLine, fn: null, change: 'removed', code: quoteLine(oldCode) })
      add({ line, fn: fnAt(line), change: 'added', code: quoteLine(code) })
    }
  }
  return found
}

/** Finds the added lines that write to a table through one of its rows. */
function rowOps({ path, content, layer, fns, hunks, ops }: ChangedFile, tables: TableNames): EffectOp[] {
  // In the UI, objects are often named like rows, but are saved by a request.
  if (layer === 'schema' || layer === 'ui' || !content) return []
  const added = new Map(
    hunks.flatMap(({ lines }) => lines.flatMap(({ t, text, newNo }) => (t === '+' && newNo ? [[newNo, text]] : []))),
  )
  const found: EffectOp[] = []
  const isAdded = (line: number) => added.has(line)
  for (const { line, model, fn, verb } of rowWrites(content, () => fns, languageOf(path).id, isAdded)) {
    const ref = tableRef(model, content, tables)
    const isSame = (op: EffectOp) =>
      op.change === 'added' && op.verb === verb && op.target === ref.target && op.fn === fn
    if (!isRealTable(ref.target, tables) || [...ops, ...found].some(isSame)) continue
    const code = quoteLine(added.get(line) ?? '')
    found.push({ kind: 'write', ...ref, verb, file: path, line, fn, change: 'added', code })
  }
  return found
}
