import { type MountPrefix, quoted } from '../../contract.ts'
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

const REQUIRED = /^(?:require|import)\(\s*['"]([^'"\n]+)['"]\s*\)(?:\.([\w$]+))?(?:\(.*\))?$/s

// `require('./routes/' + file)`, "require(`./routes/${file}`)", `require(path.join(__dirname, 'routes', file))`
const ANY_REQUIRED =
  /^(?:require|import)\(\s*(?:['"]([^'"\n]*)\/['"]\s*\+|`([^`$\n]*)\/\$\{|path\.(?:join|resolve)\(\s*__dirname\s*,\s*['"]([^'"\n]+)['"]\s*,\s*[\w$])/

/** Finds routers that are loaded in place: `require('./orders')`. */
export const requiredIn = (code: string): Pick<MountPrefix, 'module' | 'member' | 'folder'> | undefined => {
  const [, added, inserted, joined] = ANY_REQUIRED.exec(code) ?? []
  const folder = added ?? inserted ?? joined
  if (folder !== undefined) return { folder }
  const [, module, member] = REQUIRED.exec(code) ?? []
  return module === undefined ? undefined : { module, ...(member && member !== 'default' && { member }) }
}

const DISABLED_IMPORT =
  /^[ \t]*\/\/[ \t]*(?:import|const|let|var)[ \t]+([\w$]+)[ \t]+(?:from|=[ \t]*require\()[ \t]*['"](\.[^'"\n]+)['"]/gm

/** Finds routers whose import and mount are commented out: `// app.use('/orders', orders)`. */
export const disabledMounts = (text: string): MountPrefix[] =>
  Array.from(text.matchAll(DISABLED_IMPORT), ([, name = '', module = '']): MountPrefix[] => {
    const mount = new RegExp(`^[ \\t]*//[ \\t]*[\\w$]+\\.use\\(.{0,200}(?<![\\w$.])${quoted(name)}(?![\\w$])`, 'm')
    return mount.test(text) ? [{ prefix: '', module, isDisabled: true }] : []
  }).flat()

/** Returns the parts of a list or an object. */
export function partsOf(written: string): string[] {
  if (!/^[[{]/.test(written)) return []
  const code = codeOf(written, 'script')
  return partsBetween(code, 1, code.pair.get(0) ?? 1)
}

/** Returns the values of an object as they are written. */
export const propertiesOf = (object: string): Partial<Record<string, string>> =>
  Object.fromEntries(partsOf(object).map((part) => part.split(/:\s*(.*)/s, 2)))
