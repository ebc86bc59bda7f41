import type { EntryDefinition, MountPrefix, Pack } from '../../contract.ts'
import { joinPath } from '../../shared/http.ts'
import { lineCounter } from '../../shared/line-counter.ts'
import { argumentOf, callsOf, textIn } from '../calls.ts'
import { classesOf } from '../classes.ts'

// `@cherrypy.expose`, then perhaps other decorators
const EXPOSED = /^([ \t]+)@(?:cherrypy\.)?expose\b[^\n]*\n((?:\1[@ \t)\]}][^\n]*\n)*)\1(?:async\s+)?def\s+(\w+)/gm
// `@cherrypy.tools.allow(methods=['POST'])`
const ALLOWED = /\.allow\(\s*methods\s*=\s*([^)]*)/
const MOUNT = /\bcherrypy\.(?:tree\.mount|quickstart)\((?=\s*(\w+)\()/g
// In a class: `orders = OrderPages()`
const MEMBER = /^(?: {4}|\t)(\w+)\s*=\s*([A-Z]\w*)\(/gm

// Some applications contain the library, which has pages, too.
const OWN_COPY = /(?:^|\/)cherrypy\//

/** The path of a method is its name, below that of the class. */
function entries(text: string, path: string): EntryDefinition[] {
  if (!text.includes('cherrypy') || OWN_COPY.test(path)) return []
  return classesOf(text).flatMap(({ name: on, line, body }) => {
    const lineOf = lineCounter(body)
    return Array.from(body.matchAll(EXPOSED), ({ 2: decorators = '', 3: name = '', index }) => {
      const methods = ALLOWED.exec(decorators)?.[1]?.match(/\b[A-Z]+\b/g) ?? ['ALL']
      const field = joinPath(name === 'index' ? '' : name)
      return methods.map((root) => ({ api: 'http' as const, root, field, line: line + lineOf(index) - 1, on }))
    }).flat()
  })
}

function mounts(text: string): MountPrefix[] {
  if (!text.includes('cherrypy')) return []
  const mounted = callsOf(text, MOUNT).map((call) => ({
    prefix: textIn(text, argumentOf(call, 'script_name', 1)) ?? '',
    name: call.names[0],
  }))
  const members = classesOf(text).flatMap(({ name: on, body }) =>
    Array.from(body.matchAll(MEMBER), ([, path = '', name]) => ({ prefix: joinPath(path), name, on })),
  )
  return [...mounted, ...members]
}

export const cherrypy: Pack = {
  id: 'python/api/cherrypy',
  name: 'CherryPy',
  libraries: { cherrypy: ['CherryPy', 'framework'] },
  roles: [{ layer: 'entry', registers: /^[ \t]+@(?:cherrypy\.)?expose\b/m, imports: /^cherrypy(?:\.|$)/ }],
  entries,
  entriesEre: '@(cherrypy\\.)?expose',
  mounts: { ere: 'cherrypy', find: mounts },
}
