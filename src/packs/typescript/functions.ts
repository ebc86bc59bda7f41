import type { Declared } from '../contract.ts'
import { parenthesesAt } from '../shared/parentheses.ts'
import { linesOf } from './lines.ts'

const NAME = '[\\w$]+'
const PARAMETERS = '\\([^)]*\\)'
const METHOD = '(?:(?:public|private|protected|static)\\s+)*(?:async\\s+)?'

// Functions, arrow functions, methods on one line and on several, properties. The first match counts.
const FUNCTION_SHAPES = [
  `(?:export\\s+)?(?:default\\s+)?(?:async\\s+)?function(?:\\s*\\*\\s*|\\s+)(${NAME})`,
  `(?:export\\s+)?(?:const|let)\\s+(${NAME})\\s*=\\s*(?:async\\b\\s*)?(?:${PARAMETERS}|${NAME})\\s*=>`,
  `${METHOD}(${NAME})\\s*${PARAMETERS}\\s*(?::[^{]+)?\\{\\s*$`,
  `${METHOD}(${NAME})(?:\\s*<.*>)?\\s*\\(\\s*(?:\\{\\s*)?$`,
  `(?:(?:public|private|protected|readonly)\\s+)*(${NAME})\\s*=\\s*(?:async\\b\\s*)?\\(`,
]
const FUNCTION = new RegExp(`^\\s*(?:${FUNCTION_SHAPES.join('|')})`)
const NO_FUNCTION = new Set('if for while switch catch return async await function new super'.split(' '))

// Parameters don't start with a function or a value. Its end may be too far away to see what follows.
const FIRST_ARGUMENT = /\(\s*(?:(?:async\b\s*)?(?:function\b|\()|['"`\d])/y

export const functions = (text: string): Declared[] => named(text, functionAt)

/** A quick check that excludes most lines. */
const mayStart = (line: string): boolean => line.includes('(') || line.includes('=>') || line.includes('function')

function functionAt(text: string, start: number, line: string): string | undefined {
  const match = mayStart(line) ? FUNCTION.exec(line) : null
  const name = match?.slice(1).find(Boolean)
  if (!match || !name || NO_FUNCTION.has(name)) return undefined
  if (match[5]) return holdsValue(text, start) ? undefined : name
  if (!match[3] && !match[4]) return name
  // A call at the start of a line looks like a method, but neither a body nor a type follows its parentheses.
  FIRST_ARGUMENT.lastIndex = text.indexOf('(', start)
  const isCall = FIRST_ARGUMENT.test(text) || !/^\s*[:{]/.test(parenthesesAt(text, start)?.after ?? '{')
  return isCall ? undefined : name
}

/** Whether the parentheses after a name only contain a value, as in `open = (orders ?? []).filter(isOpen)`. */
function holdsValue(text: string, start: number): boolean {
  const parentheses = parenthesesAt(text, start)
  return !!parentheses && !/^\s*(?::|=>)/.test(parentheses.after)
}

// `catchAsync(async (req, res) => …`, `createAction('place', function …`: the result counts as a function.
const WRAPPED = `(?:[\\w$.]+(?:<[^()\\n]*>)?\\(\\s*(?:(?:'[^'\\n]*'|"[^"\\n]*")\\s*,\\s*)?)`
const FUNCTION_VALUE = `(?:async\\b\\s*)?(?:function\\b|${NAME}\\s*=>|(?:<[^()\\n]*>\\s*)?(\\())`
const HELD = `(?:(?:export\\s+)?(?:const|let|var)\\s+|(?:module\\.)?exports\\.)(${NAME})\\s*(?::[^=\\n]*)?=\\s*`
const MODIFIERS = '(?:(?:public|private|protected|static|override|readonly|abstract|async|get|set)\\s+)*'

// A function in a top-level variable may be wrapped in a call. In inner variables, the result of a call isn't a
// function.
const HELD_BY_MODULE = new RegExp(`${HELD}${WRAPPED}*${FUNCTION_VALUE}`, 'y')
// `app.onStart = async () => {`, `Order.prototype.pay = function () {`
const HELD_BY_VALUE = new RegExp(
  `(?!(?:module\\.)?exports\\s*=)(?:${NAME}\\.)+(${NAME})\\s*=\\s*${WRAPPED}*${FUNCTION_VALUE}`,
  'y',
)
const HELD_FURTHER_IN = new RegExp(`[ \\t]+${HELD}${FUNCTION_VALUE}`, 'y')
// `export default memo(function Orders() {`
const PASSED_ON = new RegExp(`export\\s+default\\s+${WRAPPED}+(?:async\\s+)?function\\s+(${NAME})`, 'y')
const HELD_BY_OBJECT = new RegExp(`[ \\t]+(${NAME})\\s*:\\s*${WRAPPED}*${FUNCTION_VALUE}`, 'y')
const HELD_BY_CLASS = new RegExp(`[ \\t]+${MODIFIERS}(${NAME})\\s*(?::[^=\\n]*)?=\\s*${WRAPPED}*${FUNCTION_VALUE}`, 'y')
const CLASS = /^(?:.*\s)?class\s/
const MODULE_OBJECT =
  /^(?!.*\bfunction\b)(?:export\s+)?(?:default\s+\{|(?:(?:const|let|var)\s|default\b|module\.exports\b).*(?:[\w$>]\(|[=:]\s*)\{)\s*$/
const OTHER_METHOD = new RegExp(`[ \\t]+${MODIFIERS}(${NAME})\\s*(?:<[^()\\n]*>)?(\\()`, 'y')

/** The functions of a Vue component or store. */
const SECTION = /^\s+(?:actions|computed|getters|methods|mutations|watch)\s*:\s*\{\s*$/

/** Includes functions with decorated parameters, wrapped in a call, or in an object of the module. */
export function allFunctions(text: string): Declared[] {
  let top = ''
  let depth = 0
  // Undefined outside of sections.
  let depthInSection: number | undefined
  return named(text, (_, start, line) => {
    if (/^[^\s)}\]/*]/.test(line)) [top, depth, depthInSection] = [line, 0, undefined]
    const indent = line.search(/\S/)
    depth ||= Math.max(indent, 0)
    if (indent === depth) depthInSection = SECTION.test(line) ? 0 : undefined
    else if (depthInSection === 0) depthInSection = Math.max(indent, 0)
    const isMember = indent === depth || indent === depthInSection
    return functionAt(text, start, line) ?? otherFunctionAt(text, start, line, isMember ? top : '')
  })
}

function otherFunctionAt(text: string, start: number, line: string, top: string): string | undefined {
  if (!mayStart(line)) return undefined
  const at = (form: RegExp) => {
    form.lastIndex = start
    return form.exec(text)
  }
  const around = CLASS.test(top) ? HELD_BY_CLASS : MODULE_OBJECT.test(top) ? HELD_BY_OBJECT : undefined
  const held =
    at(HELD_BY_MODULE) ?? at(HELD_BY_VALUE) ?? at(HELD_FURTHER_IN) ?? at(PASSED_ON) ?? (around ? at(around) : null)
  if (held) return !held[2] || opensBody(/^\s*(?::|=>)/, text, held) ? held[1] : undefined
  const method = at(OTHER_METHOD)
  const name = method?.[1] ?? ''
  return method && !NO_FUNCTION.has(name) && opensBody(/^\s*(?::(?:[^;{}]|\{[^{}]*\})*)?\{\s*$/, text, method)
    ? name
    : undefined
}

/** Whether a body follows the parentheses at the end of a match. */
const opensBody = (body: RegExp, text: string, { 0: match, index }: RegExpExecArray): boolean =>
  body.test(parenthesesAt(text, index + match.length - 1)?.after ?? '')

/** `nameAt` gets each line with its position in the text. */
function named(text: string, nameAt: (text: string, start: number, line: string) => string | undefined): Declared[] {
  let start = 0
  return linesOf(text).flatMap((line, index) => {
    const name = nameAt(text, start, line)
    start += line.length + 1
    return name ? [{ name, line: index + 1 }] : []
  })
}
