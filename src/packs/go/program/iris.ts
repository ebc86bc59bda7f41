import type { FunctionCode } from '../../program/code.ts'
import type { Call, Given, Interpreter } from '../../program/language.ts'
import { ClassValue, FunctionValue, Library, Thing, type Value } from '../../program/values.ts'

const APPLICATION = 'github.com/kataras/iris/mvc.Application'

/** Creates an application for controllers: `mvc.New(party)`, `mvc.Configure(party, addOrders)`. */
export function createApplication(run: Interpreter, [party, ...functions]: readonly Given[], call: Call): Thing {
  const application = new Thing('', new Library(APPLICATION))
  application.router = run.routerOf(party?.value ?? null)
  for (const { value, code } of functions) run.force(run.invoke(value, [{ value: application, code }], call))
  return application
}

/** Calls a method of an application for controllers; returns undefined for other values, and for groups. */
export function callApplication(
  run: Interpreter,
  on: Thing,
  name: string,
  [controller]: readonly Given[],
  call: Call,
): Value | undefined {
  if (!(on.type instanceof Library) || on.type.name !== APPLICATION || name === 'Party') return undefined
  if (name === 'Handle' && controller) addController(run, on, controller, call)
  return on
}

/** Adds a route for each method that is named after one: `new(OrderController)`. */
function addController(run: Interpreter, on: Thing, { value, code }: Given, call: Call): void {
  const controller = run.force(value)
  const type = controller instanceof Thing ? controller.type : undefined
  if (!(type instanceof ClassValue)) return
  for (const name of run.language.methodNames?.(type) ?? []) {
    const [verb = '', ...words] = name.replace(/ByWildcard$/, 'By').split(/(?=[A-Z])/)
    if (!/^(?:Get|Post|Put|Patch|Delete|Head|Options|Connect|Trace|Any|All)$/.test(verb)) continue
    const method = run.member(controller, name)
    if (!(method instanceof FunctionValue)) continue
    const root = /^A/.test(verb) ? 'ALL' : verb.toUpperCase()
    run.addRoute(on, [root], pathFrom(words, method.code), { value: method, code }, call)
  }
}

/** Returns "/search/metric/:id" for `PostSearchMetricBy(id string)`. The last `By` stands for all other parameters. */
function pathFrom(words: readonly string[], { parameters }: FunctionCode): string {
  // Iris provides the values of other types, such as the request's body.
  const names = parameters.flatMap(({ to, type }) =>
    to.is === 'name' && type?.is === 'name' && /^(?:string|bool|u?int\d*)$/.test(type.name) ? `:${to.name}` : [],
  )
  const parts = words.flatMap((word, index) => {
    if (word !== 'By') return word.toLowerCase()
    return names.splice(0, index === words.length - 1 ? names.length : 1)
  })
  return `/${parts.join('/')}`
}
