/*
 * Walks the modules of an application from its root and collects their controllers. A stack holds
 * the values still to visit: lists, references and modules add to it, while controllers and module
 * paths go into separate collections. These are joined only after the walk, because a path may be
 * registered after its module was visited.
 */
import type { ClassCode } from '../../program/code.ts'
import type { Interpreter } from '../../program/language.ts'
import {
  ClassValue,
  FunctionValue,
  itemsIn,
  Library,
  List,
  type PathText,
  Thing,
  type Value,
} from '../../program/values.ts'
import { decoratorsOf, fieldOf } from './decorators.ts'

/**
 * Bounds the walk, because `seen` only stops repeated classes, not functions or objects that keep
 * producing new values.
 */
const MOST_VALUES = 5000
const MOST_LEVELS = 20

/** A controller, with the path of each module that lists it. */
export interface ListedController {
  type: ClassValue
  paths: PathText[]
}

/**
 * Returns the controllers of a module and of those that it imports, with the paths of their modules:
 * `RouterModule.register([{ path: 'shop', module: ShopModule }])`
 */
export function controllersBelow(run: Interpreter, root: Value): Map<ClassCode, ListedController> {
  const seen = new Set<ClassCode>()
  const next: Value[] = [root]
  // By the code of the module's class. If a module is registered twice, the later path replaces
  // the earlier one.
  const paths = new Map<ClassCode, PathText>()
  const listed: { module: ClassCode | undefined; type: ClassValue }[] = []

  const readOptions = (option: (name: string) => Value | undefined, module?: ClassCode) => {
    // The imports go onto the stack as one value, which `visit` unpacks later. It ignores null.
    next.push(option('imports') ?? null)
    for (const each of itemsIn(run.force(option('controllers') ?? null))) {
      const type = run.force(each)
      if (type instanceof ClassValue) listed.push({ module, type })
    }
  }
  const readPaths = (value: Value, outer: PathText, levels = MOST_LEVELS) => {
    for (const each of levels > 0 ? itemsIn(run.force(value)) : []) {
      const found = run.force(each)
      if (found instanceof ClassValue) paths.set(found.code, outer)
      if (!(found instanceof Thing)) continue
      // An entry with the path 'shop' inside '' gives '/shop', and its child 'orders' gives
      // '/shop/orders'.
      const path = run.join([outer, '/', found.fields.get('path') ?? ''])
      readPaths(found.fields.get('module') ?? null, path, levels - 1)
      readPaths(found.fields.get('children') ?? null, path, levels - 1)
    }
  }
  const visit = (value: Value) => {
    const found = run.force(value)
    if (found instanceof List) next.push(...found.items)
    // `forwardRef(() => ShopModule)`
    else if (found instanceof FunctionValue) next.push(run.apply(found, [], undefined))
    else if (found instanceof ClassValue) {
      // Modules may import each other, so each class is read once.
      if (seen.has(found.code)) return
      seen.add(found.code)
      for (const { option } of decoratorsOf(run, found.code.decorators, found.scope, /^Module$/))
        readOptions(option, found.code)
    } else if (found instanceof Thing) {
      const { callee, given = [] } = found.madeBy ?? {}
      if (callee instanceof Library && /\bRouterModule\.\w+$/.test(callee.name)) readPaths(given[0]?.value ?? null, '')
      // `static forRoot() { return { module: ShopModule, controllers: [Shops] } }`
      const module = run.force(found.fields.get('module') ?? null)
      // The class is visited too, since its decorator can list more than the object does.
      if (module instanceof ClassValue) next.push(module)
      readOptions((name) => fieldOf(run, found, name), module instanceof ClassValue ? module.code : undefined)
    }
  }
  for (let count = 0; next.length > 0 && count < MOST_VALUES; count++) run.limited(() => visit(next.pop()!))
  const found = new Map<ClassCode, ListedController>()
  // A controller whose module has no registered path gets ''.
  for (const { module, type } of listed) addController(found, type, (module && paths.get(module)) ?? '')
  return found
}

export function addController(all: Map<ClassCode, ListedController>, type: ClassValue, path: PathText): void {
  // A controller in two modules keeps one entry with two paths, such as '' and '/shop'. Equal
  // paths aren't merged.
  const known = all.get(type.code) ?? { type, paths: [] }
  known.paths.push(path)
  all.set(type.code, known)
}
