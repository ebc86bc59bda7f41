import { quoted } from '../../packs/contract.ts'
import { functionsOf, languageOf } from '../../packs/registry.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { withoutImports } from '../calls/import-lines.ts'
import { mayPass } from '../impact/call-arguments.ts'
import type { Option } from '../text/token-ranges.ts'

/** Whether a piece of code may pass one of these options to a function; undefined if it doesn't mention the function. */
export function passesOption(path: string, code: string, fn: string, options: readonly Option[]): boolean | undefined {
  const name = memberName(fn)
  if (!code.includes(name)) return undefined
  const lines = withoutImports(code.split('\n'))
  // A declaration looks like a call. Other classes may have a method with this name.
  const declared = functionsOf(code, path).flatMap((each) => (memberName(each.name) === name ? each.line : []))
  const isNamed = new RegExp(`(?<![\\w$])${quoted(name)}(?![\\w$])`)
  const uses = lines.flatMap((text, at) => (isNamed.test(text) && !declared.includes(at + 1) ? at + 1 : []))
  if (uses.length === 0) return undefined
  return uses.some((line) => mayPass(options, lines, line, name, languageOf(path).id))
}
