import type { MountPrefix } from '../../contract.ts'
import { pathIn } from '../../shared/http.ts'

const SETTING = /^[\w$.]*(?:prefix|path|base|root|url|version)$/i

// `config.get<string>('app.prefix')`
const READ_SETTING = /\.get\w*\s*(?:<[^()]*>)?\(\s*['"`]([\w.]+)['"`]/

/** What an argument says of a path, as a mount needs it; undefined when it is no path. */
export function prefixIn(text: string, code = ''): Pick<MountPrefix, 'prefix' | 'setting'> | undefined {
  const path = pathIn(text, code)
  if (path !== undefined) return { prefix: path }
  const [, read = code] = READ_SETTING.exec(code) ?? []
  return SETTING.test(read) ? { prefix: '', setting: read.replace(/^.*\./, '') } : undefined
}

const REQUIRED = /^(?:require|import)\(\s*['"]([^'"\n]+)['"]\s*\)(?:\.([\w$]+))?(?:\(.*\))?$/s

/** The router of another file that an argument brings in place. */
export const requiredIn = (code: string): Pick<MountPrefix, 'module' | 'member'> | undefined => {
  const [, module, member] = REQUIRED.exec(code) ?? []
  return module === undefined ? undefined : { module, ...(member && member !== 'default' && { member }) }
}
