import type { MountPrefix } from '../../contract.ts'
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

const REQUIRED = /^(?:require|import)\(\s*['"]([^'"\n]+)['"]\s*\)(?:\.([\w$]+))?(?:\(.*\))?$/s

/** Finds routers that are loaded in place: `require('./orders')`. */
export const requiredIn = (code: string): Pick<MountPrefix, 'module' | 'member'> | undefined => {
  const [, module, member] = REQUIRED.exec(code) ?? []
  return module === undefined ? undefined : { module, ...(member && member !== 'default' && { member }) }
}
