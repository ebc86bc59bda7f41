import type { EntryDefinition, Pack } from '../../contract.ts'
import { codeOf } from '../../shared/code.ts'
import { joinPath } from '../../shared/http.ts'
import { memberName } from '../../shared/member-name.ts'

const LIBRARIES = {
  'github.com/beego/beego': ['Beego', 'framework'],
  'github.com/astaxie/beego': ['Beego', 'framework'],
} as const
const IMPORTED = /"github\.com\/(?:beego|astaxie)\/beego/

const CONTROLLER = String.raw`&?([\w.]+)\{\}`
// `web.Router("/orders", &controllers.Orders{}, "get:List;post:Create")`
const ROUTE = new RegExp(String.raw`\b(?:NS)?Router\(\s*"([^"\n]*)"\s*,\s*${CONTROLLER}\s*(?:,\s*"([^"\n]*)")?`, 'g')
const NAMESPACE = /\bN(?:ew|S)Namespace\(\s*"([^"\n]*)"/g
// `:id([0-9]+)`, `:id:int`, `?:id`
const PARAMETER = /\??(:\w+)(?:\([^()]*\)|:\w+)?/g

function routesIn(text: string): EntryDefinition[] {
  if (!IMPORTED.test(text)) return []
  const { bare, pair } = codeOf(text, 'script')
  const namespaces = Array.from(text.matchAll(NAMESPACE), ({ 0: call, 1: prefix = '', index }) => ({
    prefix,
    start: index,
    end: pair.get(index + call.indexOf('(')) ?? index,
  }))
  return Array.from(text.matchAll(ROUTE), ({ 1: path = '', 2: controller = '', 3: methods = '', index }) => {
    if (bare[index] !== text[index]) return []
    const around = namespaces.flatMap(({ prefix, start, end }) => (start < index && index < end ? prefix : []))
    const field = joinPath(...around, path.replace(PARAMETER, '$1'))
    const line = text.slice(0, index).split('\n').length
    return methodsIn(methods).map(({ root, name }): EntryDefinition => {
      const handler = name && `${memberName(controller)}.${name}`
      return { api: 'http', root, field, line, end: line + 1, ...(handler && { handler }) }
    })
  }).flat()
}

/** Reads "get,post:Save;delete:Remove". Without a list, the controller has a method for each HTTP method. */
function methodsIn(list: string): { root: string; name?: string }[] {
  if (!list) return [{ root: 'ALL' }]
  return list.split(';').flatMap((each) => {
    const [methods = '', name = ''] = each.split(':')
    return methods.split(',').map((method) => ({ root: method === '*' ? 'ALL' : method.trim().toUpperCase(), name }))
  })
}

export const beego: Pack = {
  id: 'go/api/beego',
  name: 'Beego',
  libraries: LIBRARIES,
  roles: [{ layer: 'entry', registers: new RegExp(ROUTE.source) }],
  entries: routesIn,
  entriesEre: 'Router\\([[:space:]]*"[^"]*",[[:space:]]*&',
}
