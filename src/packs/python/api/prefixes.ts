import { firstFound } from '../../../../common/first-found.ts'
import { GIVEN_PATH } from '../../shared/given-paths.ts'
import { type Call, textIn } from '../calls.ts'
import { functionsIn } from '../functions.ts'
import { withValues } from '../loops.ts'

const LITERAL = /^(['"])[^'"]*\1$/

/** Evaluates a prefix. A function may get its start from a caller in another file: `def add(app, root)` */
export function prefixAt(text: string, index: number, code = ''): string | undefined {
  if (!code || LITERAL.test(code)) return textIn(text, code)
  const { params = new Map() } = functionsIn(text).findLast(({ contains }) => contains(index)) ?? {}
  const given = Array.from(params, ([name, value]) => [name, value ?? `'${GIVEN_PATH}'`] as const)
  const prefix = textIn(text, withValues({ args: [code] }, new Map(given)).args[0])
  return prefix?.startsWith(GIVEN_PATH) ? prefix : textIn(text, code)
}

// `prefix`, `prefix='orders'`, `'/v1'`, `app.config['API_ROOT']`
const PATH = /^(?:\w*(?:path|prefix|root|url)(?:\s*=.*)?|(?:\w+\s*=\s*)?(?:[rf]?(['"])\/.*\1|[^'"]*\bconfig\b.*))$/is

/** Returns the first path among the arguments, which the function may put before its routes. */
export const pathGiven = (text: string, { args }: Pick<Call, 'args'>): string | undefined =>
  firstFound(args, (arg) => (PATH.test(arg) ? textIn(text, arg.replace(/^\w+\s*=(?!=)\s*/, '')) : undefined))
