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
