import { basename, dirname } from 'node:path/posix'
import { keeping, once } from '../../../common/once.ts'
import type { Impact, ImpactUse } from '../../../common/records/findings.ts'
import { quoted } from '../../packs/contract.ts'
import { languageOf } from '../../packs/registry.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { bareCode } from '../calls/bare-code.ts'
import { methodsIn } from '../calls/classes.ts'
import { withoutImports } from '../calls/import-lines.ts'
import type { Run } from '../reading/run.ts'
import { quoteLine } from '../text/lines.ts'
import { callArguments, callsOn, mayPass } from './call-arguments.ts'
import type { ChangedModule } from './changed-modules.ts'
import { areResolvers, type ChangedSymbol, DOCUMENTED, NEW_FIELD, UNNAMED } from './changed-symbols.ts'
import { CONSTRUCTOR, CONSTRUCTORS, overlap } from './members.ts'
import { importName, packageOf } from './module-names.ts'
import { isIncompatible } from './parameters.ts'
import { reachesEdit } from './reached-edits.ts'
import { membersOfResult } from './results.ts'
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

// `@router.get("/orders", response_model=list[Order])`
const SERIALIZES = /\bresponse_model\s*=/
// `orders: list[Order] = []`
const FIELD = /^\w+\s*:(?!.*\b(?:Depends\(|Mapped\[|\w*(?:Config|Settings)\b)).*[^,(:]$/

/** Whether a line declares a field of a Python class, and not a variable of a function. */
function declaresField(lines: readonly string[], { line, code }: Use): boolean {
  if (!FIELD.test(code)) return false
  const indent = lines[line - 1]?.search(/\S/) ?? 0
  const outer = lines.slice(0, line - 1).findLast((each) => /\S/.test(each) && each.search(/\S/) < indent)
  return /^\s*class\b/.test(outer ?? '')
}

/** Frameworks call the methods of their classes: `OrderForm(request.POST).is_valid()` */
const FORMS = /(?:^|[/_])(?:forms?|serializers?)(?:\/[^/]+)?\.py$/

/** Whether a line declares a class that inherits the members of the one that it names. */
const inherits = ({ as, code }: Use): boolean =>
  /\bclass\b/.test(code) &&
  new RegExp(`(?:\\bextends\\s+|^class\\s+\\w+\\((?:[^[]*,)?\\s*)(?:[\\w$]+\\.)*${quoted(as)}(?![\\w$])`).test(code)

// `json.Unmarshal(`, `ctx.ShouldBindJSON(`, `db.AutoMigrate(`, `validate.Struct(`
const READS_TAGS = /(?:[bB]ind|[mM]arshal|[mM]igrate|[dD]ecode|[eE]ncode|JSON|\bSync\d?)\w*\(|[vV]alidat\w*\.\w+\(/

// `jsonschema.Reflect(`
const READS_SCHEMAS = /\bjsonschema\.\w/

// `private readonly orders: OrderService`, `orders: OrderService;`, `func place(orders *shop.Orders)`
const IS_TYPE =
  /\b(?:private|protected|public|readonly|const|let)\s+[\w$]+[?!]?\s*:\s*[\w$.]+|^[\w$]+[?!]?:\s*[\w$.]+;$|^func\b|<[\w$.]+>\(/
// Frameworks only pass instances of them to other classes, which call their methods.
const INJECTED = /@Injectable\([^()]*\)\s*export\s+(?:default\s+)?class\s+([\w$]+)\s*\{/g
// `app.logger` and `app.route('/')` don't depend on the functions that others register at `app`.
const OWN_VALUE =
  /^(?:_?log(?:ger)?|config|debug|extensions|locals|name|root_path|settings|(?:add|include|register)_\w+|command|route|task)(?:\.|$)/
// `rootCmd.AddCommand(serveCmd)`
const ADDS_COMMAND = /^\s*\.(?:AddCommand|\w*Flags)\(/
// `new Orders(shop).list()`, `Orders.list()`
const CALLED_MEMBER = /^(?:\((?:[^()]|\([^()]*\))*\))?\s*\.\s*([\w$]+)/

// `orders = shop.Orders(db)`, but frameworks call the methods of `OrderForm`.
const CONSTRUCTED = /=\s*(?:\w+\.)*(\w+)(?<!Form|Serializer|Schema|View)\(/
// `role: Role`, `roles: Role[]`, `(role as Role)`, but not `{ enum: Role }`
const TYPED = /(?:(?<!\b(?:enum|type))\??:|\bas)\s*$/

// `@Cron('0 * * * *')` above a method
const RUNS_METHODS = /^\s+@(?!Inject)\w+\(/m

/** A reading that returns the classes of which frameworks only pass instances to others. */
const injectedIn = (text: string): string[] =>
  RUNS_METHODS.test(text) ? [] : Array.from(text.matchAll(INJECTED), ([, name = '']) => name)

/** Whether a line only uses members of a class that haven't changed. */
function usesOthers(
  run: Run,
  { path }: ChangedModule,
  { members, methods: changed = [] }: ChangedSymbol,
  { fn, as, code }: Use,
): boolean {
  const own = run.known(path, methodsIn)
  const isStatic = (member: string) =>
    new RegExp(
      // `Order.objects` may depend on another class.
      members?.length && path.endsWith('.py') && /^[A-Z]/.test(member)
        ? `^\\s+(?:class\\s+)?${quoted(member)}\\s*[(:=]`
        : `^\\s+(?:public\\s+)?static\\s+(?:async\\s+)?${quoted(member)}\\b`,
      'm',
    ).test(run.textOf(path))
  const places = Array.from(code.matchAll(new RegExp(`(?<![\\w$])${quoted(as)}(?![\\w$])`, 'g')))
  const isConstructed = (after: string) => after.startsWith('(') && changed.some((each) => CONSTRUCTORS.includes(each))
  const isOther = (index: number) => {
    const after = code.slice(index + as.length)
    const [, member] = CALLED_MEMBER.exec(after) ?? []
    return (
      !isConstructed(after) &&
      !changed.includes(member ?? '') &&
      (own.some(([method, owner]) => method === member && owner === memberName(fn)) || (!!member && isStatic(member)))
    )
  }
  return places.length > 0 && places.every(({ index }) => isOther(index))
}

/** Returns the lines on which a class calls methods that it no longer inherits. */
function inheritedUses(text: string, gone: readonly string[]): ImpactUse[] {
  const lines = text.split('\n')
  return gone.flatMap((name) => {
    const [own, declares] = [
      new RegExp(`(?<![\\w$.])(?:this|self|cls|super(?:\\(\\))?)\\.${quoted(name)}\\(`),
      new RegExp(
        `^\\s+(?:(?:async|def|override|private|protected|public|static)\\s+)*${quoted(name)}\\s*(?:=|\\([^()]*\\).*[{:]$)`,
      ),
    ]
    if (lines.some((line) => declares.test(line))) return []
    return lines.flatMap((line, at) =>
      own.test(line) ? { name, why: 'removed', line: at + 1, code: quoteLine(line) } : [],
    )
  })
}

// `order = graphene.Field(Order)`, but not `get_nodes(ids, Order)`
const RETURNS_TYPE = /\b(?:\w*Field|List|NonNull)\(\s*(?:lambda:\s*)?(?:\w+\.)*$/

/** Whether a GraphQL API returns a type at this place. */
function returnsType(lines: readonly string[], { as, line }: Use): boolean {
  const [before = '', code = ''] = lines.slice(Math.max(0, line - 2), line)
  const at = code.search(new RegExp(`(?<!\\w)${quoted(as)}(?!\\w)`))
  return RETURNS_TYPE.test(`${before}\n${code.slice(0, at)}`)
}

/** Whether a line only uses a name as a type. */
const isTypeOnly = ({ as, code }: Use): boolean => {
  const parts = code.split(new RegExp(`(?<![\\w$])${quoted(as)}(?![\\w$])`))
  return parts.length > 1 && parts.slice(0, -1).every((before) => TYPED.test(before))
}

/** Whether a line only reads a value that the module adds to a function, and that hasn't changed: `Menu.width = 240`. */
function readsConstant({ file }: ChangedModule, { fn, members = [] }: Use): boolean {
  const [member = ''] = members
  const sets = new RegExp(`^${quoted(memberName(fn))}\\.${quoted(member)}\\s*=`, 'm')
  const isEdited = () => file.hunks.some(({ lines }) => lines.some(({ t, text }) => t !== ' ' && sets.test(text)))
  return members.length === 1 && sets.test(file.content) && !isEdited()
}

/** Returns the uses of names that changed in a module, breaking ones first. */
function changedUses(run: Run, path: string, module: ChangedModule, uses: readonly Use[]): ImpactUse[] {
  const lines = once(() => run.textOf(path).split('\n'))
  const names = keeping((code) => new RegExp(`(?<![\\w$])${code}(?![\\w$])`).test(run.textOf(path)))
  const isRunByFramework = module.file.layer === 'entry' || module.file.layer === 'ui' || FORMS.test(module.path)
  const calls = keeping((method) => new RegExp(`\\.\\s*${quoted(method)}(?![\\w$])`).test(run.textOf(path)))
  const addsCommand = ({ as, code }: Use) => path.endsWith('.go') && ADDS_COMMAND.test(code.split(as, 2)[1] ?? '')
  const dependsOn = (symbol: ChangedSymbol, use: Use) => {
    const { members, of, methods, isInherited, isRegistry } = symbol
    if (members?.length === 0 && areResolvers(methods ?? []) && !inherits(use)) return returnsType(lines(), use)
    if (isRegistry && use.members?.every((member) => OWN_VALUE.test(member))) return false
    if (addsCommand(use)) return false
    if (methods && usesOthers(run, module, symbol, use)) return false
    const isInstance = () =>
      IS_TYPE.test(use.code) ||
      (path.endsWith('.py') && !FORMS.test(module.path) && CONSTRUCTED.exec(use.code)?.[1] === use.as) ||
      new RegExp(`\\bnew\\s+(?:[\\w$]+\\.)*${quoted(use.as)}\\b`).test(use.code) ||
      run.known(module.path, injectedIn).includes(use.fn)
    if (methods && isRunByFramework && (!isInstance() || methods.some(calls))) return true
    if (isInherited && inherits(use)) return true
    if (members?.length === 0) return false
    if (!members) return !readsConstant(module, use)
    if (of === 'result' || of === 'factory') {
      const read = membersOfResult(path, run.textOf(path), use)
      if (read) return members.some((member) => read.some((each) => overlap(each, member)))
      if (of === 'result' || !readsMembers(path, run.textOf(path), use)) return true
    }
    if (of === 'enum' && !use.members && isTypeOnly(use)) return false
    // Python code reads the keys of a dictionary as strings: `RATES.get("vat")`
    if (of === 'object' && path.endsWith('.py')) return true
    if (of === 'object' || of === 'enum')
      return !use.members?.every((read) => !members.some((each) => overlap(each, read)))
    if (inherits(use)) return true
    if (path.endsWith('.py') && (SERIALIZES.test(use.code) || declaresField(lines(), use))) return true
    if (
      path.endsWith('.go') &&
      members.some((member) => member.startsWith(NEW_FIELD)) &&
      !/^func\b/.test(use.code) &&
      (members.every((member) => member === DOCUMENTED) ? READS_SCHEMAS : READS_TAGS).test(run.textOf(path))
    )
      return true
    // `model = Order` and `fields = ["note"]` in a form
    const options = members.flatMap((member) => (member.startsWith(NEW_FIELD) ? member.slice(1) : []))
    if (/^model\s*=/.test(use.code) && options.some((name) => name && names(quoted(name)))) return true
    // Other code may reach the members through any variable.
    const constructs = path.endsWith('.py')
      ? `${quoted(use.as)}(?=\\()`
      : `(?:new|extends)\\s+(?:[\\w$]+\\.)*${quoted(use.as)}`
    const isConstructed = once(() => new RegExp(`(?<![\\w$])${constructs}`).test(use.code))
    // Other classes have `__slots__`, too.
    const others = members.filter((member) => !member.startsWith('__'))
    return others.some((member) =>
      member === CONSTRUCTOR ? isConstructed() : names(quoted(member.split('.').at(-1)!)),
    )
  }
  const found = uses.flatMap((use): ImpactUse[] => {
    const name = memberName(use.fn)
    const symbol = use.file === module.path ? module.symbols.get(name) : undefined
    if (!symbol || (use.owner && symbol.owners && !symbol.owners.includes(use.owner))) return []
    const broken = symbol.gone && inherits(use) ? inheritedUses(run.textOf(path), symbol.gone) : []
    if (broken.length > 0) return broken
    if (!dependsOn(symbol, use)) return []
    const place = [lines(), use.line, use.as, languageOf(path).id] as const
    if (symbol.options && !mayPass(symbol.options, ...place)) return []
    const { affected } = symbol
    const calls = affected ? callsOn(...place) : []
    if (calls.length > 0 && calls.every((call) => call && !reachesEdit(affected!, name, call, place[3]))) return []
    const why = symbol.why === 'params' && !isBroken(place, symbol) ? 'changed' : symbol.why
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
function isBroken(place: Readonly<Parameters<typeof callArguments>>, { misfits = [] }: ChangedSymbol): boolean {
  const call = callArguments(...place)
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
