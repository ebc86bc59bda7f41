import type { Pack } from '../../contract.ts'
import { handlersInFiles } from './exported.ts'

const FILE = /(?:^|\/)src\/pages\/(.+)\.[jt]s$/

export const astro: Pack = {
  id: 'typescript/api/astro',
  name: 'Astro',
  libraries: { astro: ['Astro', 'framework'] },
  entries: handlersInFiles(FILE),
}
