import type { EntryDefinition, Pack } from '../../contract.ts'
import { pathFromSegments } from '../../shared/http.ts'
import { handlers } from './exported.ts'

const FILE = /(?:^|\/)src\/pages\/(.+)\.[jt]s$/

function entries(text: string, path: string): EntryDefinition[] {
  const [, route] = FILE.exec(path) ?? []
  return route ? handlers(text, pathFromSegments(route.split('/'))) : []
}

export const astro: Pack = {
  id: 'typescript/api/astro',
  name: 'Astro',
  libraries: { astro: ['Astro', 'framework'] },
  entries,
}
