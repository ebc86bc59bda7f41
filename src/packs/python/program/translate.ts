/*
 * Splits Python text into statements by position and indentation, and hands the text of single
 * lines to an `ExpressionParser`. A cursor moves from statement to statement, and columns compared
 * with that of the enclosing header decide where a block ends. Functions and classes are first
 * kept as spans of the text: their headers and bodies are parsed on first access and then
 * remembered, and each body gets a `StatementParser` of its own. Simple assignments outside
 * functions delay their values in the same way.
 */
import { once } from '../../../../common/once.ts'
import type { ClassCode, Expression, FunctionCode, ModuleCode, Parameter, Span, Statement } from '../../program/code.ts'
import { ExpressionParser, spread, targetOf } from './expressions.ts'
import { codeAfter, columnAt, endOfBlock, endOfLine } from './tokens.ts'

/** Translates a Python file. Functions, classes and values are only read when they are needed. */
export function translatePython(text: string): ModuleCode {
  const statements = new StatementParser(text, { from: 0, to: text.length }, 'module').all()
  // The top list also holds the imports from the bodies of `try` and `with`, but not those inside
  // an `if` or a loop.
  return { text, statements, imports: statements.filter((each) => each.is === 'import') }
}

type Place = 'module' | 'class' | 'function'

const DECLARES = /(?:async[ \t]+)?(def|class)[ \t]+([\w\u0080-\uffff]+)/y
/**
 * Matches `a = 1` and `a = b == 1`, but neither the comparison `a == 1` nor the chain `a = b = 1`,
 * whose targets `#small` collects.
 */
const ASSIGNS = /([\w\u0080-\uffff]+)[ \t]*=(?![=\s]*\w+[ \t]*=(?!=)|=)/y

/**
 * Sets `lastIndex` first, because the sticky patterns are shared and keep the position of their
 * last match.
 */
const matchAt = (pattern: RegExp, text: string, at: number) => {
  pattern.lastIndex = at
  return pattern.exec(text)
}

/**
 * The cursor `#at` moves past a line before its content is translated, so nested blocks start
 * below their header, and a line that can't be understood doesn't stop the progress.
 */
class StatementParser {
  readonly #text: string
  readonly #place: Place
  readonly #to: number
  /** The position of the next statement. */
  #at: number
  /** The names that belong to a scope around the function. */
  readonly #outer = new Set<string>()
  constructor(text: string, { from, to }: Span, place: Place) {
    this.#text = text
    this.#place = place
    this.#to = to
    this.#at = codeAfter(text, from, to)
  }

  /**
   * The limit of -1 admits every column, so only the end of the span stops the reading. A second
   * call would find the cursor there and return nothing.
   */
  all = (): Statement[] => this.#block(-1)

  /** Reads the statements that are indented further than `outer`. */
  #block(outer: number): Statement[] {
    const statements: Statement[] = []
    // The column is measured anew for each statement: below an `if` at column 4, statements at
    // column 8 belong to the block, and one at column 4 ends it.
    for (let column = this.#column(); column > outer && this.#at < this.#to; column = this.#column())
      statements.push(...this.#statement(column))
    return statements
  }

  #column = () => columnAt(this.#text, this.#at)

  #statement(column: number): Statement[] {
    const text = this.#text
    const from = this.#at
    if (text[from] === '@' || matchAt(DECLARES, text, from)) return this.#declared()
    const to = endOfLine(text, from, this.#to)
    this.#at = codeAfter(text, to, this.#to)
    // Functions take the longer way through `#small`, because a name there may be `global`, while
    // `#assigned` marks its name as declared here.
    const [, name] = this.#place === 'function' ? [] : (matchAt(ASSIGNS, text, from) ?? [])
    if (name) return [this.#assigned(name, { from, to })]
    const line = new ExpressionParser(text, { from, to })
    line.skip('async')
    switch (line.token) {
      case 'if':
        return this.#if(line, column)
      case 'for': {
        line.next()
        const item = line.target()
        line.skip('in')
        const over = line.values()
        const body = this.#body(line, column)
        return [{ is: 'loop', item, ...(over && { over }), body }, ...this.#others(column).flat()]
      }
      case 'while':
        return [{ is: 'loop', body: [...this.#body(line, column), ...this.#others(column).flat()] }]
      case 'with': {
        line.next()
        const value = line.values()
        const all = value?.is === 'list' ? value.items : value ? [value] : []
        const opened = all.map((each): Statement => {
          return each.is === 'assigned'
            ? { is: 'assign', to: each.target, value: each.value, declares: true }
            : { is: 'run', value: each }
        })
        // The body runs unconditionally, so its statements join the surrounding list instead of
        // forming a branch.
        return [...opened, ...this.#body(line, column)]
      }
      case 'try': {
        // The names from the body count, so it runs after the handlers of errors.
        const body = this.#body(line, column)
        // Must be checked before `#others` moves the cursor past the handlers. Without `except`,
        // the further blocks follow the body, as `finally` does.
        const hasHandlers = text.startsWith('except', this.#at)
        const others = this.#others(column)
        return hasHandlers ? [{ is: 'branches', blocks: others }, ...body] : [...body, ...others.flat()]
      }
      case 'match':
      case 'case':
        // `match` and `case` are also ordinary names, as in `match.group(1)`, so only a line that
        // ends with a colon counts as a header.
        if (text[to - 1] !== ':') break
        // Goes to the end of the line, since a pattern such as `{'id': 1}` contains a colon at
        // which `#body` would stop too early.
        line.skipTo('')
        return [{ is: 'branches', blocks: [this.#body(line, column)] }]
      default:
    }
    return this.#simple(line)
  }

  /** Reads the block below a header, or the statements after its colon. */
  #body(line: ExpressionParser, column: number): Statement[] {
    line.skipTo(':')
    // In `if ready: start()`, tokens are left after the colon, so the body is on this line.
    // Otherwise the cursor is already at the code below.
    return line.token ? this.#simple(line) : this.#block(column)
  }

  /** Reads the header of a further block of a statement, such as `else:`. */
  #further(column: number, pattern: RegExp): ExpressionParser | undefined {
    const from = this.#at
    // The column must be equal, so that an inner `if` at column 4 leaves an `else` at column 0 to
    // the outer one. The cursor stays where it is if nothing matches.
    if (from >= this.#to || this.#column() !== column || !matchAt(pattern, this.#text, from)) return undefined
    const to = endOfLine(this.#text, from, this.#to)
    this.#at = codeAfter(this.#text, to, this.#to)
    return new ExpressionParser(this.#text, { from, to })
  }

  /** Reads the blocks for errors, and after a loop. */
  #others(column: number): Statement[][] {
    const blocks: Statement[][] = []
    for (let line = this.#further(column, AFTER); line; line = this.#further(column, AFTER))
      blocks.push(this.#body(line, column))
    return blocks
  }

  #if(first: ExpressionParser, column: number): Statement[] {
    const blocks: { test?: Expression; body: Statement[] }[] = []
    for (let line: ExpressionParser | undefined = first; line; line = this.#further(column, ELSE)) {
      const isLast = line.token === 'else'
      line.next()
      const test = isLast ? undefined : line.expression()
      blocks.push({ ...(test && { test }), body: this.#body(line, column) })
    }
    // Nests from the end: `if a`, `elif b`, `else` becomes a branch on `a` whose second block is a
    // branch on `b`, whose second block is the body of `else`. Without an `else`, the innermost
    // second block is empty.
    return blocks.reduceRight(
      (otherwise: Statement[], { test, body }) => (test ? [{ is: 'branches', test, blocks: [body, otherwise] }] : body),
      [],
    )
  }

  #simple(line: ExpressionParser): Statement[] {
    const statements: Statement[] = []
    while (line.token) {
      statements.push(...this.#small(line))
      // Drops what `#small` left unread, up to the next semicolon.
      line.skipTo(';')
    }
    return statements
  }

  #small(line: ExpressionParser): Statement[] {
    const { from, token } = line
    switch (token) {
      case 'return': {
        line.next()
        const value = line.values()
        return [{ is: 'return', ...(value && { value }) }]
      }
      case 'yield': {
        line.next()
        const isSpread = line.skip('from')
        const value = line.values()
        return value ? [{ is: 'yield', value: isSpread ? spread(value) : value }] : []
      }
      case 'import':
      case 'from':
        return importsIn(line)
      case 'global':
      case 'nonlocal':
        while (line.token && line.token !== ';') {
          // `global a, b` also adds the comma and the empty token at the end, which has no effect,
          // as no name equals them.
          line.next()
          this.#outer.add(line.token)
        }
        return []
      case 'assert':
      case 'break':
      case 'continue':
      case 'del':
      case 'pass':
        return []
      case 'raise': {
        line.next()
        const value = line.values()
        return [{ is: 'fail', ...(value && { value }) }]
      }
      default:
    }
    const first = line.values()
    if (!first) return []
    const type = line.skip(':') ? line.type() : undefined
    // Types are kept in classes, where they become fields. Elsewhere the type is only read to
    // reach the `=` after it.
    const declared = type && this.#place === 'class' ? { type } : {}
    if (line.skip('+=')) {
      const value = line.values()
      // `routes += more` becomes an assignment to `routes` of both parts joined.
      return value ? [this.#assign(first, { from, to: line.last, is: 'joined', parts: [first, value] })] : []
    }
    const all = [first]
    while (line.skip('=') && all.length < MOST_TARGETS) all.push(line.values() ?? first)
    const value = all.pop()!
    if (all.length === 0) {
      if (type) return 'type' in declared ? [{ is: 'assign', to: targetOf(first), ...declared }] : []
      // An operator such as `-=` is still the current token here. Such changes are dropped, while
      // other expressions run.
      return /^\W/.test(line.token) && line.token.endsWith('=') ? [] : [{ is: 'run', value }]
    }
    // Other code replaces the value: `app = None`
    if (value.is === 'constant' && value.value === null && this.#place === 'module')
      return [{ is: 'assign', to: targetOf(first), declares: true }]
    // In `a = b = f()`, `b` gets `a`, so that the call stands in one statement only. In `x, y = p
    // = f()`, the first target is a pattern, so `p` gets `f()` itself.
    const isPattern = first.is === 'list'
    return [
      { ...this.#assign(first, value), ...declared },
      ...all.slice(1).map((to) => this.#assign(to, isPattern ? value : first)),
    ]
  }

  #assign(to: Expression, value: Expression): Statement & { is: 'assign' } {
    // A name after `global` or `nonlocal` must not be declared in the function, or the assignment
    // would hide the outer one.
    const isOuter = to.is === 'name' && this.#outer.has(to.name)
    return { is: 'assign', to: targetOf(to), value, ...(!isOuter && { declares: true }) }
  }

  /** Returns the assignment of a name, whose value may be a long table that isn't needed. */
  #assigned(name: string, { from, to }: Span): Statement {
    const value = once(() => {
      const line = new ExpressionParser(this.#text, { from, to })
      line.skipTo('=')
      const found = to - from > LONGEST_VALUE ? undefined : line.values()
      const isReplaced = found?.is === 'constant' && found.value === null && this.#place === 'module'
      return isReplaced ? undefined : found
    })
    return {
      is: 'assign',
      to: { from, to: from + name.length, is: 'name', name },
      declares: true,
      // A getter delays the parsing until the value is needed. Copying the statement with a spread
      // would trigger it at once.
      get value() {
        return value()
      },
    }
  }

  /** Reads a function or a class with its decorators. */
  #declared(): Statement[] {
    const text = this.#text
    const decorators: Span[] = []
    let start = this.#at
    while (text[start] === '@') {
      const to = endOfLine(text, start, this.#to)
      decorators.push({ from: start + 1, to })
      start = codeAfter(text, to, this.#to)
    }
    // The block is measured from `def` or `class`, not from the decorators. If neither follows
    // them, the text is passed without a statement.
    const to = endOfBlock(text, start, this.#to)
    this.#at = codeAfter(text, to, this.#to)
    const [, kind, name = ''] = matchAt(DECLARES, text, start) ?? []
    const span = { from: start, to }
    if (kind === 'class') return [{ is: 'class', code: new PythonClass(text, span, name, decorators) }]
    return kind ? [{ is: 'function', code: new PythonFunction(text, span, name, decorators, this.#place) }] : []
  }
}

const MOST_TARGETS = 100

const AFTER = /(?:else|except|finally)\b/y
const ELSE = /(?:else|elif)\b/y
/** The interpreter couldn't run longer ones to their end. */
const LONGEST_VALUE = 200_000

function importsIn(line: ExpressionParser): Statement[] {
  // Joins tokens, so that `..shop.orders` becomes one name.
  const readName = () => {
    let name = ''
    while (line.token && !/^(?:import|as|[,();])$/.test(line.token)) {
      name += line.token
      line.next()
    }
    return name
  }
  const readNames = () => {
    const names: { name: string; as?: string }[] = []
    do {
      line.skip('(')
      const name = readName()
      const as = line.skip('as') ? readName() : undefined
      if (name) names.push({ name, ...(as && { as }) })
    } while (line.skip(','))
    return names
  }
  const module = line.skip('from') ? readName() : undefined
  // Skips `import`, at which the parser stands in both forms: `import a` and `from a import b`.
  line.next()
  const names = readNames()
  // `import shop.orders` binds `shop`, but `import shop.orders as o` binds `o`.
  if (module === undefined)
    return names.map(({ name, as }) => ({ is: 'import', module: name, whole: as ?? name.replace(/\..*/, '') }))
  if (names[0]?.name === '*') return [{ is: 'import', module, all: true }]
  return [{ is: 'import', module, names: names.map(({ name, as = name }) => ({ name, as })) }]
}

/** The code that functions and classes have in common. */
abstract class Declaration {
  readonly from: number
  readonly to: number
  readonly name: string
  readonly text: string
  readonly #decorators: readonly Span[]
  #expressions: readonly Expression[] | undefined
  constructor(text: string, { from, to }: Span, name: string, decorators: readonly Span[]) {
    this.text = text
    this.from = from
    this.to = to
    this.name = name
    this.#decorators = decorators
  }

  get decorators(): readonly Expression[] | undefined {
    if (this.#decorators.length === 0) return undefined
    this.#expressions ??= this.#decorators.map((span) => new ExpressionParser(this.text, span).expression())
    return this.#expressions
  }

  get isDecorated(): boolean {
    return this.#decorators.length > 0
  }

  /** Returns the header after the name. */
  protected header(): ExpressionParser {
    // Parameters on several lines belong to the header, since `endOfLine` continues while a
    // bracket is open.
    const line = new ExpressionParser(this.text, { from: this.from, to: endOfLine(this.text, this.from, this.to) })
    line.skipTo(this.name)
    // `class Orders[T](Base):`
    if (line.token === '[') line.skipTo(']')
    return line
  }

  /** Reads the statements after a header. */
  protected inner(line: ExpressionParser, place: Place): Statement[] {
    // Moves the given parser, so it must run only once for each header. Both callers ensure that
    // with `once`.
    line.skipTo(':')
    return new StatementParser(this.text, { from: line.token ? line.from : line.end, to: this.to }, place).all()
  }

  /**
   * Tests the raw text, so that creating a function doesn't parse its decorators.
   */
  protected hasDecorator(pattern: RegExp): boolean {
    return this.#decorators.some(({ from, to }) => pattern.test(this.text.slice(from, to)))
  }
}

class PythonFunction extends Declaration implements FunctionCode {
  readonly isStatic?: true
  readonly isProperty?: true
  readonly #isMethod: boolean
  constructor(text: string, span: Span, name: string, decorators: readonly Span[], place: Place) {
    super(text, span, name, decorators)
    if (this.hasDecorator(/^\s*staticmethod\s*$/)) this.isStatic = true
    // Also matches longer names with this ending, such as `cached_property`.
    if (this.hasDecorator(/property\s*$/)) this.isProperty = true
    this.#isMethod = place === 'class' && !this.isStatic
  }

  /**
   * Parameters and result are read before the body, whose search for a colon would otherwise stop
   * inside `(id: int)`.
   */
  readonly #header = once(() => {
    const line = this.header()
    line.skip('(')
    const all = line.parameters()
    line.skipTo(')')
    const result = line.skip('->') ? line.type() : undefined
    const [first] = all
    // For `def get(self, id)` in a class, `self` is split off and `id` remains. Static methods and
    // functions elsewhere keep all parameters.
    const self = this.#isMethod && first?.to.is === 'name' ? first.to.name : undefined
    return { line, parameters: self === undefined ? all : all.slice(1), result, self }
  })

  get parameters(): readonly Parameter[] {
    return this.#header().parameters
  }

  get result(): Expression | undefined {
    return this.#header().result
  }

  get self(): string | undefined {
    return this.#header().self
  }

  readonly body = once(() => this.inner(this.#header().line, 'function'))
}

class PythonClass extends Declaration implements ClassCode {
  readonly #header = once(() => {
    const line = this.header()
    const given = line.skip('(') ? line.arguments() : []
    // Arguments with a name, such as `metaclass=Meta`, aren't bases.
    return { line, bases: given.flatMap(({ name, value }) => (name === undefined ? [value] : [])) }
  })

  get bases(): readonly Expression[] {
    return this.#header().bases
  }

  readonly #inner = once(() => {
    const statements = this.inner(this.#header().line, 'class')
    const fields = new Map<string, Expression>()
    for (const each of statements)
      if (each.is === 'assign' && each.to.is === 'name' && each.type) fields.set(each.to.name, each.type)
    const methods = statements.flatMap((each) => (each.is === 'function' ? [each.code as PythonFunction] : []))
    // Leaves out plain methods and fields without a value, such as `id: int`. Decorated methods
    // and `id: int = 1` are in both places. The type is tested before the value, so that delayed
    // values, which have no type, aren't parsed here.
    const body = statements.filter((each) =>
      each.is === 'function'
        ? (each.code as PythonFunction).isDecorated
        : each.is !== 'assign' || !each.type || each.value,
    )
    return { methods, fields, body }
  })

  get methods(): readonly FunctionCode[] {
    return this.#inner().methods
  }

  get fields(): ReadonlyMap<string, Expression> {
    return this.#inner().fields
  }

  get body(): readonly Statement[] {
    return this.#inner().body
  }
}
