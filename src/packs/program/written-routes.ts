import type { ClassCode, Expression, FunctionCode, ModuleCode, Span, Statement } from './code.ts'

// `router.get("/orders", list)`, `path("orders/", views.list)`
const ADDS_ROUTE = /^(?:get|post|put|patch|delete|all|any|head|options|route|handle\w*|(?:re_)?path|url|add_\w+)$/i
// `app.use(orders)`, `r.Mount("/orders", orders.Routes())`, `app.include_router(orders.router)`
const ADDS_ROUTER = /^(?:use|mount|register|register_?(?:blueprint|routes?|router|handlers?)|include_router|include)$/i
// `api := r.Group("/api")`, `orders = Blueprint("orders", __name__)`
const MAKES_ROUTER = /^(?:\w*group|PathPrefix|Subrouter|Blueprint|(?:API)?Router|basePath)$/i

/** Whether code only adds routes and routers that other code declares. */
export function onlyConnects({ statements }: Pick<ModuleCode, 'statements'>): boolean {
  const [first] = statements
  const all = first?.is === 'function' ? first.code.body() : statements
  return all.length > 0 && all.every(connects)
}

function connects(statement: Statement): boolean {
  if (statement.is !== 'run' && statement.is !== 'assign') return false
  const { value } = statement
  const calls = value?.is === 'list' ? value.items : value ? [value] : []
  return calls.length > 0 && calls.every((call) => call.is === 'call' && isConnection(call))
}

function isConnection({ callee, given }: Expression & { is: 'call' }): boolean {
  const name = callee.is === 'member' || callee.is === 'name' ? callee.name : ''
  const values = given.map(({ value }) => value)
  const isText = (value: Expression) => value.is === 'constant' && typeof value.value === 'string'
  if (values.some(({ is }) => is === 'function')) return false
  if (MAKES_ROUTER.test(name)) return true
  const named = values.filter(({ is }) => is === 'name' || is === 'member' || is === 'call')
  return named.length > 0 && (ADDS_ROUTER.test(name) || (ADDS_ROUTE.test(name) && values.some(isText)))
}

/** Returns the calls that add a route, and the functions whose decorators do, without running the code. */
export function writtenRoutes({ statements }: Pick<ModuleCode, 'statements'>): Span[] {
  const found: Span[] = []
  const readAll = (all: readonly (Expression | undefined)[]) => {
    for (const each of all) if (each) read(each)
  }
  const readFunction = (code: FunctionCode) => {
    if (code.decorators?.some((each) => each.is === 'call' && isRoute(each, 0))) found.push(code)
    else run(code.body())
  }
  const readClass = ({ methods, body = [] }: ClassCode) => {
    for (const method of methods) readFunction(method)
    run(body)
  }
  function read(code: Expression): void {
    switch (code.is) {
      case 'call':
        if (isRoute(code, 1)) found.push(code)
        readAll([code.callee, ...code.given.map(({ value }) => value)])
        return
      case 'member':
        read(code.of)
        return
      case 'function':
        readFunction(code.code)
        return
      case 'class':
        readClass(code.code)
        return
      case 'list':
        readAll(code.items)
        return
      case 'record':
        readAll(code.entries.map(({ value }) => value))
        return
      case 'other':
        readAll(code.parts)
        return
      default:
    }
  }
  function run(all: readonly Statement[]): void {
    for (const each of all) {
      if (each.is === 'function') readFunction(each.code)
      else if (each.is === 'class') readClass(each.code)
      else if (each.is === 'branches') each.blocks.forEach(run)
      else if (each.is === 'loop' || each.is === 'block') run(each.body)
      else if ('value' in each) readAll([each.value])
    }
  }
  run(statements)
  return found
}

/** Whether a call gets a path, and `handlers` other arguments. */
function isRoute({ callee, given }: Expression & { is: 'call' }, handlers: number): boolean {
  const name = callee.is === 'member' || callee.is === 'name' ? callee.name : ''
  const [first, ...others] = given.map(({ value }) => value)
  return (
    ADDS_ROUTE.test(name) &&
    first?.is === 'constant' &&
    /^(?:[A-Z]+ )?\//.test(`${first.value}`) &&
    others.length >= handlers
  )
}
