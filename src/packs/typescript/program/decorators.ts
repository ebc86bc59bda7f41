import type { Expression } from '../../program/code.ts'
import type { Interpreter } from '../../program/language.ts'
import { FunctionValue, Library, List, type Made, type Scope, Thing, type Value } from '../../program/values.ts'
import { memberName } from '../../shared/member-name.ts'

/** A decorator of a class or a method: `@Controller({ path: 'orders' })` */
export interface Decorator {
  name: string
  code: Expression
  /** Returns its first argument. */
  value(): Value | undefined
  /** Returns a value of the object that it gets. The others aren't evaluated. */
  option(name: string): Value | undefined
}

/** The decorators for controllers. Those of most libraries have similar names. */
export const CONTROLLER = /^(?:\w*Controller|Route|Prefix)$/i
/** The decorators for methods that handle requests. */
export const ROUTE = /^(?:http)?(get|post|put|patch|delete|del|all|head|options|method)$/i

/** Whether a function of a library is such a decorator. */
export const isRouteDecorator = (name: string): boolean =>
  /^[A-Z]/.test(name) && (CONTROLLER.test(name) || ROUTE.test(name))

export const decoratorName = (code: Expression): string => {
  const callee = code.is === 'call' ? code.callee : code
  return callee.is === 'name' || callee.is === 'member' ? callee.name : ''
}

/** Returns the decorators with such a name, also if a function of the program combines them with others. */
export function decoratorsOf(
  run: Interpreter,
  all: readonly Expression[] | undefined,
  scope: Scope,
  names: RegExp,
): Decorator[] {
  const direct = (all ?? []).filter((code) => names.test(decoratorName(code)))
  if (direct.length > 0) return direct.map((code) => written(run, code, scope))
  return (all ?? []).flatMap((code) => {
    const callee = code.is === 'call' ? run.force(run.evaluate(code.callee, scope)) : null
    return callee instanceof FunctionValue ? combinedIn(run, run.evaluate(code, scope), code, names) : []
  })
}

function written(run: Interpreter, code: Expression, scope: Scope): Decorator {
  const first = code.is === 'call' ? code.given[0]?.value : undefined
  const value = () => first && run.evaluate(first, scope)
  return {
    name: decoratorName(code),
    code,
    value,
    option(name) {
      const entries = first?.is === 'record' ? first.entries : []
      const entry = entries.find(({ key }) => key?.is === 'constant' && key.value === name)
      if (entry) return run.evaluate(entry.value, scope)
      return first && !entries.every(({ key }) => key) ? fieldOf(run, value(), name) : undefined
    },
  }
}

function combinedIn(run: Interpreter, value: Value, code: Expression, names: RegExp): Decorator[] {
  const found = run.force(value)
  if (found instanceof List) return found.items.flatMap((each) => combinedIn(run, each, code, names))
  const made = found instanceof Thing ? found.madeBy : undefined
  const name = made?.callee instanceof Library ? memberName(made.callee.name) : ''
  return names.test(name) ? [called(run, name, made!, code)] : []
}

const called = (run: Interpreter, name: string, { given: [first] }: Made, code: Expression): Decorator => ({
  name,
  code,
  value: () => first?.value,
  option: (option) => fieldOf(run, first?.value, option),
})

export function fieldOf(run: Interpreter, value: Value | undefined, name: string): Value | undefined {
  const found = value === undefined ? undefined : run.force(value)
  return found instanceof Thing ? found.fields.get(name) : undefined
}
