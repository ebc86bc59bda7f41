import { basename, dirname } from 'node:path/posix'
import { keeping } from '../../../common/once.ts'
import type { Impact, ImpactUse } from '../../../common/records/findings.ts'
import { quoted } from '../../packs/contract.ts'
import { languageOf } from '../../packs/registry.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { bareCode } from '../calls/bare-code.ts'
import { withoutImports } from '../calls/import-lines.ts'
import type { Run } from '../reading/run.ts'
import { quoteLine } from '../text/lines.ts'
import { callArguments, mayPass } from './call-arguments.ts'
import type { ChangedModule } from './changed-modules.ts'
import { type ChangedSymbol, UNNAMED } from './changed-symbols.ts'
import { CONSTRUCTOR, overlap } from './members.ts'
import { importName, packageOf } from './module-names.ts'
import { isIncompatible } from './parameters.ts'
import type { Use } from './uses.ts'

const MOST_USES = 12
const MOST_USES_OF_NAME = 3

export function impactOf(run: Run, path: string, module: ChangedModule, uses: readonly Use[]): Impact {
  const symbols = firstUses(changedUses(run, path, module, uses))
  // Single files of a package aren't imported.
  const isGone = !run.workingFiles.has(module.path) && packageOf(module.path) === undefined
  if (symbols.length === 0 && !isGone && module.symbols.size > 0)
    symbols.push(...wholeUses(run.textOf(path), module.path))
  if (symbols.length === 0 && isGone) symbols.push(importOf(module.path, run.textOf(path).split('\n')))
  const breaks = symbols.some(({ why }) => why !== 'changed')
  return { kind: breaks ? 'breaks' : symbols.length > 0 ? 'affected' : 'unaffected', uses: module.file.path, symbols }
}

// `@router.get("/orders", response_model=list[Order])`, or a field of another schema: `orders: list[Order] = []`
const SERIALIZES = /\bresponse_model\s*=|^\w+\s*:(?!.*\b(?:Mapped\[|\w*(?:Config|Settings)\b)).*[^,(:]$/

/** Frameworks call the methods of their classes: `OrderForm(request.POST).is_valid()` */
const FORMS = /(?:^|[/_])(?:forms?|serializers?)(?:\/[^/]+)?\.py$/

/** Whether a line declares a class that inherits the members of the one that it names. */
const inherits = ({ as, code }: Use): boolean =>
  /\bclass\b/.test(code) &&
  new RegExp(`(?:\\bextends\\s+|^class\\s+\\w+\\((?:[^[]*,)?\\s*)(?:[\\w$]+\\.)*${quoted(as)}(?![\\w$])`).test(code)

/** Returns the uses of names that changed in a module, breaking ones first. */
function changedUses(run: Run, path: string, module: ChangedModule, uses: readonly Use[]): ImpactUse[] {
  const names = keeping((code) => new RegExp(`(?<![\\w$])${code}(?![\\w$])`).test(run.textOf(path)))
  const isRunByFramework = module.file.layer === 'entry' || module.file.layer === 'ui' || FORMS.test(module.path)
  const dependsOn = ({ members, of, hasMethods }: ChangedSymbol, use: Use) => {
    if (hasMethods && (isRunByFramework || inherits(use))) return true
    if (members?.length === 0) return false
    if (!members || (of === 'factory' && !readsMembers(path, run.textOf(path), use))) return true
    if (of === 'object' || of === 'enum')
      return !use.members?.every((read) => !members.some((each) => overlap(each, read)))
    if (inherits(use) || (path.endsWith('.py') && SERIALIZES.test(use.code))) return true
    // Other code may reach the members through any variable.
    const constructs = path.endsWith('.py')
      ? `${quoted(use.as)}\\(.`
      : `(?:new|extends)\\s+(?:[\\w$]+\\.)*${quoted(use.as)}`
    return members.some((member) => names(member === CONSTRUCTOR ? constructs : quoted(member)))
  }
  const found = uses.flatMap((use): ImpactUse[] => {
    const name = memberName(use.fn)
    const symbol = use.file === module.path ? module.symbols.get(name) : undefined
    if (!symbol || (use.owner && symbol.owners && !symbol.owners.includes(use.owner))) return []
    if (!dependsOn(symbol, use)) return []
    const place = [run.textOf(path).split('\n'), use.line, use.as, languageOf(path).id] as const
    if (symbol.options && !mayPass(symbol.options, ...place)) return []
    const why = symbol.why === 'params' && !isBroken(run, path, use, symbol) ? 'changed' : symbol.why
    // In `export default connect(place)(Order)`, the default export is known as `place`.
    return [{ name: name !== UNNAMED && names(quoted(name)) ? name : use.as, why, line: use.line, code: use.code }]
  })
  return found.sort((a, b) => Number(a.why === 'changed') - Number(b.why === 'changed'))
}

/** Whether code only reads members of the object that a call returns. It may also pass the whole object on. */
function readsMembers(path: string, text: string, { as, line }: Use): boolean {
  const code = text.split('\n')[line - 1] ?? ''
  const [, name] = new RegExp(`([\\w$]+|\\})\\s*=\\s*(?:await\\s+|storeToRefs\\()?${quoted(as)}\\(`).exec(code) ?? []
  if (name === undefined || name === '}') return name === '}'
  const whole = new RegExp(`(?<![\\w$.]|storeToRefs\\()${quoted(name)}(?![\\w$]|\\s*(?:[?!]?\\.|=|:))`)
  return !whole.test(bareCode(path, text))
}

/** Whether a use is a call that breaks. Passing the function as an argument isn't a call. */
function isBroken(run: Run, path: string, { line, as }: Use, { misfits = [] }: ChangedSymbol): boolean {
  const call = callArguments(run.textOf(path).split('\n'), line, as, languageOf(path).id)
  return !!call && misfits.every((list) => list.some((misfit) => isIncompatible(misfit, call)))
}

/** Limits the uses in total and for each name, with one use of a name per line. */
function firstUses(uses: readonly ImpactUse[]): ImpactUse[] {
  const first: ImpactUse[] = []
  for (const use of uses) {
    const same = first.filter(({ name }) => name === use.name)
    if (same.length < MOST_USES_OF_NAME && first.length < MOST_USES && !same.some(({ line }) => line === use.line))
      first.push(use)
  }
  return first
}

/** Returns the line that runs a whole module: `import './server'`, but not `import 'dotenv/config'`, or `include(shop.urls)` in Django. */
function wholeUses(text: string, module: string): ImpactUse[] {
  const name = importName(module)
  const runs = module.endsWith('.py')
    ? new RegExp(`\\binclude\\(\\s*['"]?(?:\\w+\\.)*${quoted(basename(dirname(module)))}\\.${quoted(name)}\\b`)
    : new RegExp(
        `^\\s*(?:import\\s+|require\\(\\s*)['"](?:(?:\\.{0,2}|[~@#]\\w*)/(?:[^'"]*/)?)?${quoted(name)}(?:\\.\\w+)?['"]`,
      )
  const lines = text.split('\n')
  const line = lines.findIndex((each) => runs.test(each))
  return line === -1 ? [] : [{ name, why: 'changed', line: line + 1, code: quoteLine(lines[line]!) }]
}

/** Returns the line that imports a deleted file. */
function importOf(target: string, lines: readonly string[]): ImpactUse {
  const name = importName(target)
  const code = withoutImports(lines)
  const importing = lines.findIndex((line, at) => line !== code[at] && line.includes(name))
  const line = Math.max(0, importing === -1 ? lines.findIndex((each) => each.includes(name)) : importing)
  return { name, why: 'removed', line: line + 1, code: quoteLine(lines[line] ?? '') }
}
