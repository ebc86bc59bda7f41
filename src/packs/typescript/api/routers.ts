import { codeOf, partsBetween } from '../../shared/code.ts'
import { pathIn } from '../../shared/path-values.ts'

const SETTING = /^[\w$.]*(?:prefix|path|base|root|url|version)$/i

// `config.get<string>('app.prefix')`
const READ_SETTING = /\.get\w*\s*(?:<[^()]*>)?\(\s*['"`]([\w.]+)['"`]/

/** Returns undefined if the argument isn't a path. */
export function prefixIn(text: string, code = ''): string | undefined {
  const path = pathIn(text, code)
  if (path !== undefined) return path
  const [, read = code] = READ_SETTING.exec(code) ?? []
  return SETTING.test(read) ? `|${read}|` : undefined
}

/** Returns the parts of a list or an object. */
export function partsOf(written: string): string[] {
  if (!/^[[{]/.test(written)) return []
  const code = codeOf(written, 'script')
  return partsBetween(code, 1, code.pair.get(0) ?? 1)
}

/** Returns the values of an object as they are written. */
export const propertiesOf = (object: string): Partial<Record<string, string>> =>
  Object.fromEntries(partsOf(object).map((part) => part.split(/:\s*(.*)/s, 2)))
