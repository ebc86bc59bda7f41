import type { EntryDefinition } from '../../contract.ts'
import { argumentOf, type Call, callsOf, textIn } from '../calls.ts'
import { patternPath } from './paths.ts'

// NetBox: `@register_model_view(Site, 'edit')` above a class, and `include(get_model_urls('dcim', 'site'))` in a table
const REGISTERED = /^@register_model_view\(/gm
const INCLUDED = /\bget_model_urls\(/g
const CLASS = /^class\s+(\w+)/m

/** Views of a single row have a table of their own. */
const tableNamed = (model: string, call: Call): string =>
  `@${model.toLowerCase()}${argumentOf(call, 'detail') === 'False' ? ' list' : ''}`

/** Returns the views that are registered for a model, wherever its table is included. */
export function modelViews(text: string): EntryDefinition[] {
  return callsOf(text, REGISTERED).flatMap((call): EntryDefinition[] => {
    const model = argumentOf(call, 'model', 0)?.replace(/^.*\./, '')
    const path = textIn(text, argumentOf(call, 'path', 2) ?? argumentOf(call, 'name', 1) ?? "''")
    const [, handler] = CLASS.exec(text.slice(call.end)) ?? []
    if (!model || path === undefined || !handler) return []
    const on = tableNamed(model, call)
    return [{ api: 'http', root: 'ALL', field: `/${patternPath(path)}`, line: call.line, on, handler, view: 'itself' }]
  })
}

/** Returns the name of a model's table that an entry includes. */
export function modelTable(target: string): string | undefined {
  const [call] = callsOf(target, INCLUDED)
  const model = call && textIn('', argumentOf(call, 'model_name', 1))
  return model && tableNamed(model, call)
}
