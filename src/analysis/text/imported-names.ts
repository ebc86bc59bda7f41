import { ofLastText } from '../../packs/shared/last-text.ts'

/** A local name from an import statement in JavaScript. */
export interface ImportedName {
  local: string
  /** The name in the module; undefined for default and namespace imports. */
  name?: string
  specifier: string
  /** Set for `import type` and `{ type Order }`. */
  isType?: true
}

// Starts at the quote and looks back, because searching forward from each "import" would take quadratic time.
const IMPORT = /from\s*['"](?<=\bimport\b([^'";]*?)from\s*['"])([^'"\n]+)['"]/g

/** In the order of the text. */
export const importedNames = ofLastText((text): readonly ImportedName[] =>
  Array.from(text.matchAll(IMPORT), ([, clause = '', specifier = '']) => namesIn(clause, specifier)).flat(),
)

/** Returns the names that a text now imports from another module, or under another of its names. */
export function reimportedNames(before: string, now: string): string[] {
  const idOf = ({ name, specifier }: ImportedName) => `${name} ${specifier}`
  const earlier = new Map(importedNames(before).map((each) => [each.local, idOf(each)]))
  return importedNames(now).flatMap((each) => {
    const id = earlier.get(each.local)
    return id === undefined || id === idOf(each) ? [] : each.local
  })
}

function namesIn(clause: string, specifier: string): ImportedName[] {
  const names = clause.replace(/^\s*type\s+(?=[\w$*{])/, '')
  const typed = names === clause ? {} : ({ isType: true } as const)
  const whole = /\*\s*as\s+([\w$]+)/.exec(names)?.[1]
  const byDefault = /^\s*([\w$]+)/.exec(names)?.[1]
  const listed = (/\{([^}]*)/.exec(names)?.[1] ?? '').split(',').flatMap((entry): ImportedName[] => {
    const value = entry.trim().replace(/^type\s+(?!as\b)/, '')
    const [name = '', local = name] = value.split(/\s+as\s+/)
    const isType = value !== entry.trim() && ({ isType: true } as const)
    return name ? [{ local, name, specifier, ...typed, ...isType }] : []
  })
  return [...[whole, byDefault].flatMap((local) => (local ? { local, specifier, ...typed } : [])), ...listed]
}
