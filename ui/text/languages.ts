/** The languages that the highlighter distinguishes. */
export type Language = 'js' | 'gql' | 'sql' | 'sh' | 'py' | 'rb' | 'c' | 'plain'

/** The syntax of a language, as far as the highlighter needs it. */
export interface LanguageRules {
  kw: ReadonlySet<string>
  /** Starts a comment that ends with the line. */
  line: string
  /** The language has block comments (`block`), template strings (`tpl`) and strings in triple quotes (`doc`). */
  block?: true
  tpl?: true
  doc?: true
  /** Keywords are case-insensitive. */
  ci?: true
}

const words = (text: string): ReadonlySet<string> => new Set(text.split(' '))

export const HIGHLIGHT_LANGUAGES: Record<Exclude<Language, 'plain'>, LanguageRules> = {
  js: {
    kw: words(
      'abstract any as async await boolean break case catch class const continue declare default delete do else enum ' +
        'export extends false finally for from function get if implements import in infer instanceof interface is ' +
        'keyof let namespace never new null number of private protected public readonly return satisfies set static ' +
        'string super switch this throw true try type typeof undefined unknown var void while yield',
    ),
    line: '//',
    block: true,
    tpl: true,
  },
  gql: {
    kw: words(
      'query mutation subscription fragment on type input enum scalar interface union extend schema directive ' +
        'implements true false null repeatable',
    ),
    line: '#',
  },
  sql: {
    kw: words(
      'select from where and or not insert into values update set delete returning join left right inner outer full ' +
        'cross on as group by order having limit offset distinct union all create alter drop table index unique ' +
        'primary key foreign references default null is in exists between like ilike case when then else end with ' +
        'begin commit rollback grant to cascade if column add constraint check true false coalesce count lock ' +
        'timeout local concurrently',
    ),
    line: '--',
    block: true,
    ci: true,
  },
  sh: { kw: words('if then else fi for in do done case esac function export local return while'), line: '#' },
  py: {
    kw: words(
      'False None True and as assert async await break class continue def del elif else except finally for from ' +
        'global if import in is lambda match case nonlocal not or pass raise return try while with yield self cls',
    ),
    line: '#',
    doc: true,
  },
  rb: {
    kw: words(
      'alias and begin break case class def defined do else elsif end ensure false for if in module next nil not or ' +
        'redo rescue retry return self super then true undef unless until when while yield require attr_accessor ' +
        'attr_reader private protected public',
    ),
    line: '#',
  },
  // Shared by Go, Rust, Java, Kotlin, C#, PHP, Swift, Scala, C and C++.
  c: {
    kw: words(
      'break case catch class const continue default defer do else enum extends false final finally fn for func ' +
        'function go if impl implements import interface let match mod mut namespace new nil null override package ' +
        'private protected public pub return self static struct super switch this throw throws trait true try type ' +
        'use using val var void when where while fun object data suspend async await select chan map range',
    ),
    line: '//',
    block: true,
  },
}

/** The first match counts. */
const PATHS: [RegExp, Language][] = [
  [/\.(m?[jt]sx?|cjs)$/, 'js'],
  [/\.(graphql|gql)$/, 'gql'],
  [/\.sql$/, 'sql'],
  [/(\.(sh|bash|zsh)|Dockerfile)$/, 'sh'],
  [/\.(json|ya?ml|toml)$/, 'js'],
  [/\.pyi?$/, 'py'],
  [/(\.(rb|rake)|Gemfile)$/, 'rb'],
  [/\.(go|rs|java|kts?|cs|php|swift|scala|c|h|cc|[ch]pp)$/, 'c'],
]

export function highlightLanguage(path: string): Language {
  return PATHS.find(([pattern]) => pattern.test(path))?.[1] ?? 'plain'
}
