import { ofLastText } from '../../shared/last-text.ts'
import { argumentOf, type Call, callsOf } from '../calls.ts'
import { templatePath } from './paths.ts'
import { prefixAt } from './prefixes.ts'
import type { RouterNames } from './router-names.ts'

export const ROUTER =
  /^[ \t]*(?:self\.)?(\w+)\s*(?::[^=\n]*)?=\s*[\w.]*(?:APIRouter|Blueprint|Router(?=\([^()]{0,500}\bprefix\s*=))\(/gm
// Flask-RESTful: `api = Api(blueprint, prefix='/v1')`
export const API = /^[ \t]*(\w+)\s*=\s*(?:\w+\.)*\w*Api\(/gm
// Flask-RESTful: `api.add_resource(Order, '/orders', '/orders/<id>')`, also `api.add_org_resource(…)`
export const RESOURCE = /^[ \t]*(?:\w+\.)*(\w+)\.add_(?:\w+_)?resource\(/gm

export const routersIn = ofLastText((text): readonly Call[] => [...callsOf(text, ROUTER), ...callsOf(text, API)])

/** Returns the prefixes that are set when routers are created, by router. */
export function ownPaths(text: string, nameAt: RouterNames): Map<string, string> {
  const found = routersIn(text).flatMap((call): [string, string][] => {
    const path = prefixAt(text, call.start, argumentOf(call, 'prefix') ?? argumentOf(call, 'url_prefix'))
    return path === undefined ? [] : [[nameAt(call.names[0] ?? '', call.start), templatePath(path)]]
  })
  return new Map(found)
}
