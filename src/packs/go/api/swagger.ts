import type { EntryDefinition, MountPrefix, Pack } from '../../contract.ts'
import { joinPath } from '../../shared/http.ts'
import { lineCounter } from '../../shared/line-counter.ts'
import { METHOD, withParameters } from './paths.ts'

// `o.handlers["GET"]["/orders"] = orders.NewListOrders(o.context, o.OrdersListOrdersHandler)`
const ROUTE = new RegExp(String.raw`\.handlers\["(${METHOD})"\]\["([^"\n]*)"\] = \w+\.New(\w+)\(`, 'g')
const SPECIFICATION = 'SwaggerJSON = json.RawMessage('

function routesIn(text: string): EntryDefinition[] {
  if (!text.includes('.handlers["')) return []
  const lineOf = lineCounter(text)
  return Array.from(text.matchAll(ROUTE), ({ 1: root = '', 2: path = '', 3: name, index }) => {
    const line = lineOf(index)
    const field = withParameters(joinPath(path))
    return { api: 'http', root, field, line, end: line + 1, handler: `api.${name}` }
  })
}

/** The specification of a generated server contains the path of all routes. */
function basePath(text: string): MountPrefix[] {
  if (!text.includes(SPECIFICATION)) return []
  const [, prefix] = /"basePath": "([^"\n]+)"/.exec(text) ?? []
  return prefix ? [{ prefix, everywhere: {} }] : []
}

export const goSwagger: Pack = {
  id: 'go/api/swagger',
  name: 'go-swagger',
  libraries: { 'github.com/go-openapi/runtime': ['go-swagger', 'api'] },
  // `func (o *orders) List(params operations.ListParams) middleware.Responder {`
  roles: [
    {
      layer: 'entry',
      handles: /^func\s+(?:\([^()\n]*\)\s*)?\w+\(\w+\s+\w+\.\w+Params\b[^()\n]*\)\s*middleware\.Responder\s*\{/m,
    },
  ],
  entries: routesIn,
  entriesEre: '\\.handlers\\["[A-Z]+"\\]\\["',
  mounts: { ere: 'SwaggerJSON = json\\.RawMessage', find: basePath },
}
