import type { ClassValue, Thing } from '../../program/values.ts'
import { madeBy } from './arguments.ts'
import type { Handlers } from './handlers.ts'
import { familyOf } from './views.ts'

const VERB = /^(?:get|post|put|patch|delete|head|options)$/i

/** Returns a handler for a class whose methods have other names than usual. `pattern` has a group for the HTTP method. */
export function handlerWith(handlers: Handlers, type: ClassValue, pattern: RegExp): Thing {
  const made = madeBy(type.code.name)
  const names = familyOf(type).family.flatMap(({ code }) => code.methods.map(({ name }) => name))
  const kind = [...new Set(names)].flatMap((name) => {
    const [, verb = ''] = pattern.exec(name) ?? []
    return VERB.test(verb) ? [[verb, name] as const] : []
  })
  handlers.addView(made, { type, kind })
  return made
}
