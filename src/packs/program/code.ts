// A small language to which the code of all languages is translated, so that one interpreter can run it. It only
// contains what determines the routes of a program.

/** Offsets in the text of the file. */
export interface Span {
  from: number
  to: number
}

export type Expression = Span &
  (
    | { is: 'constant'; value: string | number | boolean | null }
    /** A string of several parts, or a sum. */
    | { is: 'joined'; parts: readonly Expression[] }
    | { is: 'name'; name: string }
    | { is: 'member'; of: Expression; name: string }
    /** `orders[key]` */
    | { is: 'item'; of: Expression; key: Expression }
    | { is: 'call'; callee: Expression; given: readonly Argument[]; isNew?: true; isAwaited?: true }
    /** `isTuple` is set for the results of a function that returns several values. */
    | { is: 'list'; items: readonly Expression[]; type?: Expression; isTuple?: true }
    /** An object, a dictionary or a struct. */
    | { is: 'record'; entries: readonly Entry[]; type?: Expression }
    | { is: 'spread'; of: Expression }
    | { is: 'function'; code: FunctionCode }
    | { is: 'class'; code: ClassCode }
    /** `test ? first : second`, `first || second`: the last one that has a value counts if the test can't be decided. */
    | { is: 'choice'; test?: Expression; options: readonly Expression[] }
    /** Assigns a value and returns it: `const orders = (module.exports = Router())`. */
    | { is: 'assigned'; target: Target; value: Expression }
    /** Returns an unknown value if the parts aren't known. */
    | { is: 'operation'; operator: Operator; parts: readonly Expression[] }
    /** The list of the values that the code yields. If `isRecord` is set, these are pairs of keys and values. */
    | { is: 'generated'; body: readonly Statement[]; isRecord?: true }
    /** Any other code. Its parts are run. */
    | { is: 'other'; parts: readonly Expression[] }
  )

export type Operator = '==' | '!=' | '>' | '!' | '&&' | '||' | 'in' | 'typeof' | '-'

/** `name` is set for a keyword argument, and "**" if the value is spread as such. */
export interface Argument {
  value: Expression
  name?: string
}

/** Without a key, the value is spread: `{ ...orders }`. */
export interface Entry extends Span {
  key?: Expression
  value: Expression
}

/** The target of an assignment or a parameter: a name, a member, or several names in a pattern. */
export type Target =
  | Expression
  | { is: 'fields'; fields: readonly { key: string; to: Target; otherwise?: Expression }[]; rest?: string }
  | { is: 'items'; items: readonly (Target | undefined)[] }

export interface Parameter {
  to: Target
  type?: Expression
  otherwise?: Expression
  isRest?: true
  /** `**options` in Python */
  isNamedRest?: true
}

export interface FunctionCode extends Span {
  name: string
  parameters: readonly Parameter[]
  /** The type of its result. */
  result?: Expression | undefined
  /** Translated when it is first run. */
  body(): readonly Statement[]
  /** The name and the type of its receiver, if the language declares it like a parameter. */
  self?: string | undefined
  of?: string | undefined
  decorators?: readonly Expression[]
  /** Set for a method of the class itself. */
  isStatic?: true
  /** Set for a getter. */
  isProperty?: true
}

export interface ClassCode extends Span {
  name: string
  bases: readonly Expression[]
  /** The declared types of its fields, by name. */
  fields: ReadonlyMap<string, Expression>
  /** The fields whose members belong to the class, too, as in Go. */
  embedded?: readonly string[] | undefined
  /** The texts after these fields: `g.Meta `path:"/orders" method:"get"``. */
  tags?: ReadonlyMap<string, string> | undefined
  methods: readonly FunctionCode[]
  /** Runs when the class is declared, in its own scope. */
  body?: readonly Statement[]
  /** The initial values of fields. */
  initial?: readonly { name: string; value: Expression }[]
  decorators?: readonly Expression[]
  isInterface?: true | undefined
}

export type Statement =
  | { is: 'run'; value: Expression }
  /** `declares` creates the names in the current scope. */
  | { is: 'assign'; to: Target; value?: Expression; declares?: true; type?: Expression }
  | { is: 'return'; value?: Expression }
  /** Raises an error. */
  | { is: 'fail'; value?: Expression }
  /** A function with such a statement returns the list of these values. */
  | { is: 'yield'; value: Expression }
  /** Without a `test` that can be decided, all blocks run. */
  | { is: 'branches'; test?: Expression; blocks: readonly (readonly Statement[])[] }
  | { is: 'loop'; key?: Target; item?: Target; over?: Expression; body: readonly Statement[] }
  | { is: 'block'; body: readonly Statement[] }
  | { is: 'function'; code: FunctionCode }
  | { is: 'class'; code: ClassCode }
  | ({ is: 'import' } & Import)
  | { is: 'export'; name: string; value: Expression }

/** Binds names of another module. */
export interface Import {
  module: string
  /** The name for the whole module. */
  whole?: string
  names?: readonly { name: string; as: string }[]
  /** Set for `from orders import *`. */
  all?: true
  /** Set if the names are exported, too. */
  isExported?: true
}

/** A translated file. */
export interface ModuleCode {
  text: string
  statements: readonly Statement[]
  imports: readonly Import[]
}
