import type { EntryDefinition, Pack } from '../../contract.ts'
import { pathFromSegments } from '../../shared/http.ts'
import { handlers } from './exported.ts'

const FILE = /(?:^|\/)src\/api\/(.+)\/route\.[jt]s$/

function entries(text: string, path: string): EntryDefinition[] {
  const [, route] = FILE.exec(path) ?? []
  return route ? handlers(text, pathFromSegments(route.split('/'))) : []
}

export const medusa: Pack = {
  id: 'typescript/api/medusa',
  name: 'Medusa',
  libraries: { '@medusajs/framework': ['Medusa', 'framework'], '@medusajs/medusa': ['Medusa', 'framework'] },
  entries,
}
