import type { Expression, Statement } from './code.ts'
import type { Interpreter } from './language.ts'
import { ClassValue, FunctionValue, itemsIn, Thing, type Value } from './values.ts'

// `status=405`, `http.StatusMethodNotAllowed`, `HttpResponseNotAllowed(["POST"])`, `"Invalid request method"`
const REJECTS = /(?<![\w.])405\b|Not_?Allowed|\binvalid (?:request |http )?method\b|\bmethod (?:is )?not\b/i
// These only reject a method if nothing else is the reason: `if request.method != "POST": raise Http404`
const MAY_REJECT = /(?<!or_)40[04]\b|Bad_?Request|Not_?Found/i
const READS_METHOD = /\bmethod\b/i
/** Matches a `switch`, which lists all methods that the handler supports. */
const SELECTS = /\bcase\b/

/** Limits the values behind a handler, because a service may also be made of others. */
const MOST_VALUES = 20
const ORDER = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD', 'OPTIONS']
/** A handler with so many only rejects requests that no client sends. */
const MOST_METHODS = 5
/** A method that no code names. */
const OTHER = 'OTHER'

/**
 * Returns the HTTP methods that a handler accepts, if it or a function around it rejects or ignores all others:
 * `if r.Method != http.MethodPost { … }`, `switch r.Method { case http.MethodGet: … }`
 */
export function allowedMethods(
  run: Interpreter,
  handler: Value,
  textOf: (file: string) => string,
): readonly string[] | undefined {
  const compares = ({ code, scope }: FunctionValue) => {
    const text = textOf(scope.file).slice(code.from, code.to)
    return READS_METHOD.test(text) && (REJECTS.test(text) || MAY_REJECT.test(text) || SELECTS.test(text))
  }
  let allowed: readonly string[] | undefined
  for (const fn of functionsIn(run, handler, compares)) {
    const found = run.limited(() => new Conditions(run, fn, textOf(fn.scope.file)).allowed())
    if (found) allowed = allowed?.filter((method) => found.includes(method)) ?? found
  }
  return allowed?.length ? allowed : undefined
}

/** Returns the function behind a handler, and those around it, as far as they may compare the method. */
function functionsIn(run: Interpreter, handler: Value, compares: (fn: FunctionValue) => boolean): FunctionValue[] {
  const values = new Set([handler])
  const found: FunctionValue[] = []
  for (const each of values) {
    const value = run.limited(() => run.force(each)) ?? null
    if (value instanceof FunctionValue) found.push(value, ...decoratorsOf(run, value, compares))
    else if (value instanceof Thing) found.push(...methodOf(value))
    else continue
    for (const given of value.madeBy?.given ?? []) if (values.size < MOST_VALUES) values.add(given.value)
  }
  return found.filter(compares)
}

/** Returns the functions that decorators put around another one. */
function decoratorsOf(run: Interpreter, fn: FunctionValue, compares: (fn: FunctionValue) => boolean): FunctionValue[] {
  const { code, scope } = fn
  return (code.decorators ?? []).flatMap((each) => {
    const around = run.limited(() => {
      const named = run.force(run.evaluate(each.is === 'call' ? each.callee : each, scope))
      if (!(named instanceof FunctionValue && compares(named))) return undefined
      const call = { file: scope.file, code: each }
      return run.force(run.invoke(run.evaluate(each, scope), [{ value: fn, code: each }], call))
    })
    return around instanceof FunctionValue && around.code !== code ? [around] : []
  })
}

/** `mux.Handle("/orders", &OrdersHandler{})` */
function methodOf({ type }: Thing): FunctionValue[] {
  const method = type instanceof ClassValue ? type.method('ServeHTTP') : undefined
  return method && type instanceof ClassValue ? [new FunctionValue(method.code, method.scope ?? type.scope)] : []
}

type End = 'rejected' | 'answered'

/** The conditions of a function that compare the method of the request. */
class Conditions {
  readonly #run: Interpreter
  readonly #fn: FunctionValue
  readonly #text: string
  /** The variables with the method of the request. */
  readonly #names = new Set<string>()
  /** The methods with which it is compared. */
  readonly #compared = new Set<string>()

  constructor(run: Interpreter, fn: FunctionValue, text: string) {
    this.#run = run
    this.#fn = fn
    this.#text = text
  }

  /** Returns undefined if the function also accepts methods that it doesn't name. */
  allowed(): string[] | undefined {
    const statements = this.#fn.code.body()
    const isRejected = this.#end(statements, OTHER) === 'rejected'
    if (!isRejected && !this.#isIgnored(statements, OTHER)) return undefined
    const isAccepted = (method: string) =>
      this.#end(statements, method) !== 'rejected' && (isRejected || !this.#isIgnored(statements, method))
    const found = ORDER.filter((method) => this.#compared.has(method) && isAccepted(method))
    // Browsers send OPTIONS by themselves, and servers answer HEAD like GET.
    const own = found.filter((method) => method !== 'OPTIONS' && method !== 'HEAD')
    if (own.length === MOST_METHODS) return undefined
    return own.length > 0 ? own : found
  }

  /** Returns how statements end for a method; undefined if they don't. `isOther` is set if they only run for others. */
  #end(statements: readonly Statement[], method: string, isOther = false): End | undefined {
    let isRest = isOther
    for (const [at, statement] of statements.entries()) {
      switch (statement.is) {
        case 'assign':
        case 'run':
          if (statement.value && this.#isMethod(statement.value) && 'to' in statement && statement.to.is === 'name')
            this.#names.add(statement.to.name)
          else if (this.#rejects(statement.value, isRest && at >= statements.length - 2)) return 'rejected'
          break
        case 'fail':
        case 'return':
          return this.#rejects(statement.value, isRest) ? 'rejected' : 'answered'
        case 'block':
        case 'branches': {
          const { end, isOther } = this.#endOfBlocks(statement, method, isRest)
          if (end) return end
          isRest ||= isOther
          break
        }
        default:
      }
    }
    return undefined
  }

  /** Whether statements do nothing for a method, except for preparing what others need. */
  #isIgnored(statements: readonly Statement[], method: string): boolean {
    return statements.every((statement) => {
      switch (statement.is) {
        case 'assign':
          return true
        case 'return':
          return !statement.value
        case 'block':
          return this.#isIgnored(statement.body, method)
        case 'branches': {
          const { test, blocks } = statement
          const isTrue = test && this.#test(test, method)
          if (isTrue !== undefined) return this.#isIgnored(blocks[isTrue ? 0 : 1] ?? [], method)
          // `if err != nil {`
          const isError = !!test && /\berr\b/.test(this.#text.slice(test.from, test.to))
          return isError || blocks.every((block) => this.#isIgnored(block, method))
        }
        default:
          return false
      }
    })
  }

  #endOfBlocks(
    statement: Statement & { is: 'block' | 'branches' },
    method: string,
    isOther: boolean,
  ): { end: End | undefined; isOther: boolean } {
    if (statement.is === 'block') return { end: this.#end(statement.body, method, isOther), isOther }
    const { test, blocks } = statement
    const isTrue = test && this.#test(test, method)
    if (isTrue === undefined) {
      const [first, ...others] = blocks.map((block) => this.#end(block, method))
      return { end: others.length > 0 && others.every((end) => end === first) ? first : undefined, isOther }
    }
    const [chosen = [], left = []] = isTrue ? blocks : blocks.toReversed()
    const isForOthers = method === OTHER
    const end = this.#end(chosen, method, isForOthers)
    return { end, isOther: isForOthers && this.#end(left, method) !== undefined }
  }

  #rejects(value: Expression | undefined, isOther: boolean): boolean {
    const text = value ? this.#text.slice(value.from, value.to) : ''
    return REJECTS.test(text) || (isOther && MAY_REJECT.test(text))
  }

  #test(test: Expression, method: string): boolean | undefined {
    if (test.is !== 'operation') return undefined
    const [left, right] = test.parts
    if (!left) return undefined
    switch (test.operator) {
      case '!': {
        const value = this.#test(left, method)
        return value === undefined ? undefined : !value
      }
      case '&&':
      case '||': {
        const decides = test.operator === '||'
        const values = test.parts.map((part) => this.#test(part, method))
        return values.includes(decides) ? decides : values.includes(undefined) ? undefined : !decides
      }
      case '==':
      case '!=':
      case 'in': {
        const other = right && (this.#isMethod(left) ? right : this.#isMethod(right) ? left : undefined)
        const known = other && this.#methodsIn(other)
        if (!known || known.length === 0) return undefined
        for (const each of known) this.#compared.add(each)
        return known.includes(method) === (test.operator !== '!=')
      }
      default:
        return undefined
    }
  }

  #methodsIn(code: Expression): string[] {
    const value = this.#run.force(this.#run.evaluate(code, this.#fn.scope))
    return itemsIn(value).flatMap((item) => {
      const text = this.#run.force(item)
      return typeof text === 'string' ? text.toUpperCase() : []
    })
  }

  /** `request.method`, `r.Method`, `c.Method()`, `request.method.upper()`, `strings.ToUpper(r.Method)` */
  #isMethod(code: Expression): boolean {
    if (code.is === 'name') return this.#names.has(code.name)
    if (code.is === 'member') return /^method$/i.test(code.name)
    if (code.is !== 'call') return false
    const { callee, given } = code
    if (callee.is !== 'member') return false
    if (given.length === 0)
      return this.#isMethod(callee) || (/^(?:upper|toUpperCase)$/.test(callee.name) && this.#isMethod(callee.of))
    return callee.name === 'ToUpper' && this.#isMethod(given[0]!.value)
  }
}
