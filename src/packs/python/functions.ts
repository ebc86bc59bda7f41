import { once } from '../../../common/once.ts'
import { quoted } from '../contract.ts'
import { codeOf } from '../shared/code.ts'
import { ofLastText } from '../shared/last-text.ts'
import { endOfBlock } from './blocks.ts'
import { type Call, callsOf } from './calls.ts'
import { unrolled, withValues } from './loops.ts'

export interface PythonFunction {
  name: string
  /** With their default values; undefined for parameters without one. */
  params: ReadonlyMap<string, string | undefined>
  contains(index: number): boolean
}

const FUNCTION = /^([ \t]*)(?:async[ \t]+)?def[ \t]+(\w+)\(/gm
const PARAMETER = /^\*{0,2}(\w+)\s*(?::[^=]*)?(?:=\s*(.+))?$/s

export const functionsIn = ofLastText((text): readonly PythonFunction[] => {
  const { bare } = codeOf(text, 'python')
  return callsOf(text, FUNCTION).map(({ names: [indent = '', name = ''], args, start, end }) => {
    const last = once(() => endOfBlock(bare, indent, end))
    const params = new Map(args.map((arg) => [PARAMETER.exec(arg)?.[1] ?? '', PARAMETER.exec(arg)?.[2]]))
    return { name, params, contains: (index: number) => start < index && index < last() }
  })
})

/**
 * Returns a call in a helper function once for each call of the helper, with the values instead of its parameters:
 * `def add(router): app.include_router(router, prefix='/v1')`. Also unrolls loops.
 */
export function expanded(text: string, calls: readonly Call[]): Call[] {
  return unrolled(text, calls).flatMap((call) => {
    const helper = functionsIn(text).findLast(({ contains }) => contains(call.start))
    if (!helper || !usesAny(call, [...helper.params.keys()])) return [call]
    const uses = callsOf(text, new RegExp(`(?<![\\w.]|\\bdef\\s+)(?:self\\.)?${quoted(helper.name)}\\(`, 'g'))
    const inlined = uses.map((use) => {
      const values = valuesIn(use, helper)
      const names = call.names.map((name) => values.get(name) ?? name)
      // `**options` stands for the named arguments that the helper doesn't have as parameters.
      const options = use.args.filter((arg) => /^\w+\s*=(?!=)/.test(arg) && !helper.params.has(/^\w+/.exec(arg)![0]))
      const args = call.args.flatMap((arg) => (helper.params.has(/^\*\*(\w+)$/.exec(arg)?.[1] ?? '') ? options : arg))
      return { ...withValues({ ...call, args }, values), names, start: use.start }
    })
    return inlined.length > 0 ? unrolled(text, inlined) : [call]
  })
}

const usesAny = ({ args }: Call, params: readonly string[]): boolean =>
  args.some((arg) =>
    params.some((param) => param !== 'self' && new RegExp(`(?<![\\w.])${param}\\b(?!\\s*=(?!=))`).test(arg)),
  )

function valuesIn(use: Call, { params }: PythonFunction): ReadonlyMap<string, string> {
  const names = [...params.keys()].filter((name) => name !== 'self')
  const values = new Map<string, string>()
  for (const [name, value] of params) if (value) values.set(name, value)
  for (const [at, arg] of use.args.entries()) {
    const [, name = names[at] ?? '', value = arg] = /^(\w+)\s*=(?!=)\s*(.+)$/s.exec(arg) ?? []
    values.set(name, value)
  }
  return values
}
