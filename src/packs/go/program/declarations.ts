import { once } from '../../../../common/once.ts'
import type { ClassCode, Expression, FunctionCode, ModuleCode, Parameter, Statement } from '../../program/code.ts'
import { Parser } from './parser.ts'

// Formatted code has no other lines that start like a declaration.
const DECLARATIONS = /^(?:func|type|var|const)\b/gm
// `func (s *Server) routes(`, `func Register[T any](`
const FUNCTION = /^func\s+(?:\(\s*(?:\w+\s+)?\*?\s*(\w+)(?:\[[^\]\n]*\])?\s*\)\s*)?(\w+)/
// `type Store[T any] interface {`
const TYPE = /^type\s+(\w+)(?:(?:\[[^\]\n]*\])?\s+(interface)\b)?/
const VARIABLE = /^(?:var|const)\s+(\w+)(?!\s*,)/

/** Translates a Go file. Parsing takes most of the time, so declarations are only parsed when they are needed. */
export function translateGo(text: string): ModuleCode {
  const starts = Array.from(text.matchAll(DECLARATIONS), ({ index }) => index)
  const statements = starts.flatMap((from, at) => declared(trimmed(text.slice(from, starts[at + 1])), from))
  return { text, statements, imports: [] }
}

/** Removes the comment of the next declaration. */
function trimmed(code: string): string {
  const bracket = Math.max(code.lastIndexOf('\n}'), code.lastIndexOf('\n)'))
  const end = bracket === -1 ? -1 : code.indexOf('\n', bracket + 1)
  return end === -1 ? code : code.slice(0, end)
}

function declared(code: string, from: number): readonly Statement[] {
  if (code.startsWith('func')) {
    const [, of, name] = FUNCTION.exec(code) ?? []
    return name ? [{ is: 'function', code: new LazyFunction(code, from, name, of) }] : []
  }
  const [, type, isInterface] = TYPE.exec(code) ?? []
  if (type) return [{ is: 'class', code: new LazyType(code, from, type, !!isInterface) }]
  const statements = once(() => new Parser(code, from).declarations())
  const to = from + code.length
  const isVariable = code.startsWith('var')
  return variablesIn(code)?.map((name) => new LazyVariable(name, from, to, isVariable, statements)) ?? statements()
}

/** Returns the names of the variables and constants in code; undefined if a single statement declares several. */
function variablesIn(code: string): string[] | undefined {
  if (code.startsWith('type')) return undefined
  const [, single] = VARIABLE.exec(code) ?? []
  if (single) return [single]
  // In formatted code, only these lines start with a single tab.
  const lines = Array.from(code.replace(/`[^`]*`/g, '``').matchAll(/^\t(\w+)(\s*,)?/gm))
  return lines.length === 0 || lines.some(([, , comma]) => comma) ? undefined : lines.map(([, name = '']) => name)
}

const UNKNOWN: Expression = { is: 'other', parts: [], from: 0, to: 0 }

class LazyVariable {
  readonly is = 'assign'
  readonly declares = true
  readonly to: Expression
  readonly #statements: () => readonly Statement[]

  readonly #isVariable: boolean

  /** `statements` returns all variables that are declared together. */
  constructor(name: string, from: number, to: number, isVariable: boolean, statements: () => readonly Statement[]) {
    this.#isVariable = isVariable
    this.to = { is: 'name', name, from, to }
    this.#statements = statements
  }

  get value(): Expression | undefined {
    const value = this.#whole?.value
    // Other code may change a variable, so conditions can't rely on its first value.
    return this.#isVariable && value?.is === 'constant' ? { ...value, is: 'choice', options: [UNKNOWN, value] } : value
  }

  get type(): Expression | undefined {
    return this.#whole?.type
  }

  get #whole() {
    const { to } = this
    for (const each of this.#statements())
      if (each.is === 'assign' && each.to.is === 'name' && to.is === 'name' && each.to.name === to.name) return each
    return undefined
  }
}

class LazyFunction implements FunctionCode {
  readonly from: number
  readonly to: number
  readonly name: string
  readonly of: string | undefined
  readonly #code: string
  #parsed?: FunctionCode

  constructor(code: string, from: number, name: string, of: string | undefined) {
    this.#code = code
    this.from = from
    this.to = from + code.length
    this.name = name
    this.of = of
  }

  get parameters(): readonly Parameter[] {
    return this.#signature.parameters
  }

  get result(): Expression | undefined {
    return this.#signature.result
  }

  get self(): string | undefined {
    return this.#signature.self
  }

  body(): readonly Statement[] {
    return this.#signature.body()
  }

  get #signature(): FunctionCode {
    this.#parsed ??= new Parser(this.#code, this.from).function(true)
    return this.#parsed
  }
}

const NO_FIELDS: ReadonlyMap<string, Expression> = new Map()

class LazyType implements ClassCode {
  readonly from: number
  readonly to: number
  readonly name: string
  readonly methods = []
  readonly isInterface: true | undefined
  readonly #code: string
  #declared?: ClassCode | undefined

  constructor(code: string, from: number, name: string, isInterface: boolean) {
    this.#code = code
    this.from = from
    this.to = from + code.length
    this.name = name
    this.isInterface = isInterface || undefined
  }

  get bases(): readonly Expression[] {
    return this.#whole?.bases ?? []
  }

  get fields(): ReadonlyMap<string, Expression> {
    return this.#whole?.fields ?? NO_FIELDS
  }

  get embedded(): readonly string[] | undefined {
    return this.#whole?.embedded
  }

  get tags(): ReadonlyMap<string, string> | undefined {
    return this.#whole?.tags
  }

  get #whole(): ClassCode | undefined {
    if (this.isInterface) return undefined
    this.#declared ??= new Parser(this.#code, this.from).declarations().find((each) => each.is === 'class')?.code
    return this.#declared
  }
}
