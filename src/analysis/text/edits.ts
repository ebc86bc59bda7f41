import { basename } from 'node:path/posix'
import { once, oncePer } from '../../../common/once.ts'
import { pairLines } from '../../../common/pair-lines.ts'
import type { DiffHunk, DiffLine } from '../../../common/records/diff.ts'
import type { Syntax } from '../../packs/contract.ts'
import { languageOf } from '../../packs/registry.ts'
import { NO_CODE, STRING } from '../../packs/shared/code.ts'
import { COMMENT_ONLY_LINE } from './comment-lines.ts'
import { linesInBrackets, textBefore, withoutDocstrings } from './docstrings.ts'
import { withModernForms } from './modern-python.ts'

// `export const`, `const` or `exports.` before the name of a module's value, comments after a statement or an entry,
// whitespace, semicolons, single quotes, and trailing commas. In Python, "//" divides.
const IDLE =
  /^[ \t]*export\s+(?:default\s+)?(?:const\s+)?|^(?:const\s+|(?:module\.)?exports\.)(?=\w+\s*=)|\/\/(?<=[;,{}][ \t]*\/\/)[^'"`\n]{0,500}$|[\s;]+|['"`]|,(?=\s*[)\]}])/
// `return; send()` and `return send()` differ.
const FORM = new RegExp(
  String.raw`(${STRING}|\x60[^\x60\n]*\x60)|(?=[ \t;\r\n]|$)(?<=\breturn)([ \t]*(?:;|\r?\n|$))|${IDLE.source}`,
  'gm',
)

const FORM_WITHOUT_STRINGS = new RegExp(IDLE, 'gm')
const NEEDS_FORM = /["'`]|return/

// `isOpen ? (order.name ?? shop.name) : ''`
const CHOICE =
  /\((?<=\?\s*\()([^()]{0,200}\?\?[^()]{0,200})\)(?=\s*:)|\((?<=:\s*\()([^()]{0,200}\?\?[^()]{0,200})\)(?=\s*(?:[;,)\]}]|$))/gm

/** Removes the parentheses in which formatters differ, such as those of `(order) => …`. */
function withoutOptionalParentheses(code: string): string {
  const plain = code.includes('=>') ? code.replace(/\(([\w$]+)\)(?=\s*=>)/g, '$1') : code
  return plain.includes('??') ? plain.replace(CHOICE, '$1$2') : plain
}

/** Returns code without its comments and formatting. */
export function codeWithoutForm(lines: readonly string[]): string {
  const code = withoutOptionalParentheses(lines.filter((line) => !COMMENT_ONLY_LINE.test(line)).join('\n'))
  // Calling a function for each space is slow.
  if (!NEEDS_FORM.test(code)) return code.replace(FORM_WITHOUT_STRINGS, '')
  return code.replace(FORM, (_, string?: string, end?: string) => {
    // In other strings, `${id}` is text. In Go, a backslash is only text between backticks.
    if (string) return /^`.*(?:\$\{|\\)/.test(string) ? string : `"${string.slice(1, -1)}"`
    return end === undefined ? '' : ';'
  })
}

export const linesOn = (lines: readonly DiffLine[], side: DiffLine['t']): string[] =>
  lines.flatMap(({ t, text }) => (t === side ? text : []))

// `SMTP_HOST: z.string(),`
const SETTING = /^\s*([A-Z][A-Z\d]*_[A-Z\d_]+)['"]?\s*:/

/** Returns the setting that a line declares. */
export const settingIn = (text: string): string | undefined => SETTING.exec(text)?.[1]

/** Returns the lines that add settings, which may have several lines. */
const settingsAdded = oncePer(({ lines }: DiffHunk): ReadonlySet<DiffLine> => {
  const added = new Set<DiffLine>()
  let level = Number.POSITIVE_INFINITY
  for (const line of lines) {
    const indent = line.text.search(/\S/)
    const name = line.t === '+' ? settingIn(line.text) : undefined
    if (name) level = lines.some(({ t, text }) => t === '-' && text.includes(name)) ? Number.POSITIVE_INFINITY : indent
    else if (line.t !== '+' || indent < level || (indent === level && !CLOSES.test(line.text)))
      level = Number.POSITIVE_INFINITY
    if (level !== Number.POSITIVE_INFINITY) added.add(line)
  }
  return added
})

/** Whether a line adds a setting. Code that reads the others isn't affected. */
export const addsSetting = (line: DiffLine, hunk: DiffHunk): boolean => settingsAdded(hunk).has(line)

/** Removed lines and their replacement, with the unformatted code of both. */
interface Edit {
  lines: readonly DiffLine[]
  before: string
  after: string
}

// On several lines, the first type of a union may follow a bar, too.
const FIRST = /^\|(?!\|)/
const CLOSES = /^\s*[)\]}]/

const isCode = (text: string): boolean => /\w/.test(text) && !COMMENT_ONLY_LINE.test(text)

export const editsIn = oncePer(({ lines }: DiffHunk): readonly Edit[] => {
  // New code replaces nothing.
  if (!lines.some(({ t }) => t === '-') && lines.some(({ t, text }) => t === '+' && isCode(text))) return []
  // After reformatting, an unchanged line may separate the old code from the new one, so compare the whole hunk first.
  const sideOf = (side: DiffLine['t']) =>
    codeWithoutForm(lines.flatMap(({ t, text }) => (t === side || t === ' ' ? text : [])))
  const [was, is] = [sideOf('-'), sideOf('+')]
  if (was === is) return [{ lines, before: was, after: is }]
  const edits: Edit[] = []
  for (let start = 0; start < lines.length; start++) {
    let end = start
    while (end < lines.length && lines[end]!.t !== ' ') end++
    const edit = lines.slice(start, end)
    // The bracket after a trailing comma may be on an unchanged line.
    const isLast = CLOSES.test(lines[end]?.text ?? '')
    const [before, after] = (['-', '+'] as const).map((side) =>
      codeWithoutForm(linesOn(edit, side))
        .replace(FIRST, '')
        .replace(isLast ? /,$/ : '', ''),
    ) as [string, string]
    if (before) edits.push({ lines: edit, before, after })
    start = end
  }
  return edits
})

const DECLARES = /^(?:async)?(?:def|function)\w+\(/
const DEFAULT = /=[^,()=>]*(?=[,)])/g

/** Whether an edit only changes the formatting or adds a default to a parameter. Neither affects existing callers. */
const doesTheSame = ({ before, after }: Edit): boolean =>
  before === after || (DECLARES.test(after) && before === after.replace(DEFAULT, ''))

// `def place(order) -> Order:`, `function place(order): Order {`, `(order): Order => {`
const RETURN_TYPE = /\)\s*(?:->[^:]+(?=:$)|:[^=;(){}]+?(?=\s*(?:\{|=>\s*[{(]?)$))/
// FastAPI and Litestar convert the result to this type.
const CONVERTS = /^[ \t]*@(?:\w+\.)?(?:get|post|put|patch|delete|api_route)\(/m

const CODE = /\.(?:py|go|[cm]?[jt]sx?)$/
const NOTE = /^(?:\/\/|#)/

/** Removes the comment after the code on a line. */
const withoutNote = (line: string, syntax: Syntax): string =>
  /\s(?:\/\/|#)/.test(line)
    ? line.replace(NO_CODE[syntax], (part, at: number) =>
        NOTE.test(part) && /\s/.test(line[at - 1] ?? '') ? '' : part,
      )
    : line

const EMPTY_INTERFACE = /\binterface ?\{\}/g
const FORMATTED_ERROR = /\berrors\.New\(fmt\.Sprintf\((.*)\)\)/

// `shoperrors "shop/errors"`
const GO_IMPORT = /^\s*(?:import\s+)?(?:(\w+)\s+)?"([\w./-]+)"$/

/** Returns a function that replaces the names of imports in removed Go code with those that the change gives them. */
function importRenamer(hunks: readonly DiffHunk[]): (code: string) => string {
  const lines = hunks.flatMap((hunk) => hunk.lines)
  const namesByPath = (side: DiffLine['t']) =>
    new Map(
      linesOn(lines, side).flatMap((line) => {
        const [, name, path] = GO_IMPORT.exec(line) ?? []
        return path ? [[path, name ?? basename(path)] as const] : []
      }),
    )
  const now = namesByPath('+')
  const renamed = new Map(Array.from(namesByPath('-'), ([path, name]) => [name, now.get(path) ?? name]))
  return (code) => (renamed.size > 0 ? code.replace(/(?<![\w.])\w+(?=\.)/g, (name) => renamed.get(name) ?? name) : code)
}

// `(order, total) = find(id)`
const TUPLE = /^\(([\w\s,]+)\)\s*=(?!=)/

/**
 * Returns the lines that only have another indentation, line ending, comment or return type, with their replacements.
 */
function similarLines(
  { lines }: Edit,
  path: string,
  hasTypes: boolean,
  renameImports: (code: string) => string,
): DiffLine[] {
  const [was, is] = (['-', '+'] as const).map((side) => lines.filter(({ t }) => t === side)) as [DiffLine[], DiffLine[]]
  const textOf = (line: DiffLine) => {
    const text = line.t === '-' ? renameImports(line.text) : line.text
    const written = CODE.test(path) ? withoutNote(text, languageOf(path).syntax).trim() : text.trim()
    const code = path.endsWith('.py') ? withModernForms(written).replace(TUPLE, '$1 =') : written
    if (!path.endsWith('.go')) return withoutOptionalParentheses(hasTypes ? code.replace(RETURN_TYPE, ')') : code)
    // Gofmt aligns the lines around an edited one.
    return code
      .replace(/^[^"`]+/, (start) => start.replace(/[ \t]+/g, ' '))
      .replace(FORMATTED_ERROR, 'fmt.Errorf($1)')
      .replace(EMPTY_INTERFACE, 'any')
  }
  return [...pairLines(was.map(textOf), is.map(textOf))].flatMap((now, at) => (now < 0 ? [] : [was[at]!, is[now]!]))
}

// Django adds this member for a foreign key itself: `customer_id: int | None`
const KEY_TYPE = /^\s+\w+_id:\s*[\w.]+(?:\s*\|\s*None)?\s*$/

/** Returns the edited lines of Python code that make no difference. */
function idleLines({ lines }: DiffHunk, hasModels: boolean): DiffLine[] {
  const edited = lines.filter(({ t, text }) => t !== ' ' && text.trim())
  // Next to other edits, `pass` may replace a removed body.
  return edited.every(({ text }) => text.trim() === 'pass')
    ? edited
    : edited.filter(({ text }) => hasModels && KEY_TYPE.test(text))
}

/** Whether an edit of Python code moves statements into a block or out of it. */
function movesBlock({ lines }: Edit, before: () => ReadonlySet<number>, after: () => ReadonlySet<number>): boolean {
  const indents = (side: DiffLine['t'], inner: () => ReadonlySet<number>) =>
    lines.flatMap(({ t, text, oldNo, newNo }) =>
      (t === side || t === ' ') &&
      text.trim() &&
      !COMMENT_ONLY_LINE.test(text) &&
      !inner().has((side === '-' ? oldNo : newNo) ?? 0)
        ? text.search(/\S/)
        : [],
    )
  return indents('-', before).join() !== indents('+', after).join()
}

interface EditedText {
  path: string
  /** The text after the change. */
  content: string
  hunks: readonly DiffHunk[]
}

/** Returns the diff of a file, with reformatted code and edited docstrings as unchanged lines. */
export const withoutForm = oncePer(({ path, content: text, hunks }: EditedText): DiffHunk[] => {
  const hasTypes = /\.(?:py|[cm]?tsx?|vue|svelte)$/.test(path) && !CONVERTS.test(text)
  const isPython = path.endsWith('.py')
  const hasModels = isPython && text.includes('models.ForeignKey')
  const [before, after] = [once(() => linesInBrackets(textBefore(text, hunks))), once(() => linesInBrackets(text))]
  const isSame = (edit: Edit, same: readonly DiffLine[]) =>
    !isPython ||
    edit.lines.some((line) => line.t !== ' ' && line.text.trim() && !same.includes(line)) ||
    !movesBlock(edit, before, after)
  const renameImports = path.endsWith('.go') ? importRenamer(hunks) : (code: string) => code
  return withoutDocstrings(path, text, hunks).map((hunk) => {
    const same = new Set([
      ...editsIn(hunk).flatMap((edit) => {
        const same = doesTheSame(edit) ? edit.lines : similarLines(edit, path, hasTypes, renameImports)
        return isSame(edit, same) ? same : []
      }),
      ...(isPython ? idleLines(hunk, hasModels) : []),
    ])
    if (same.size === 0) return hunk
    const lines = hunk.lines.flatMap((line): DiffLine[] => {
      if (!same.has(line)) return [line]
      return line.t === '-' ? [] : [{ ...line, t: ' ' }]
    })
    return { ...hunk, lines }
  })
})
