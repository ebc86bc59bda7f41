import type { Pack } from '../../contract.ts'
import { handlersInFiles } from './exported.ts'

const FILE = /(?:^|\/)src\/api\/(.+)\/route\.[jt]s$/

export const medusa: Pack = {
  id: 'typescript/api/medusa',
  name: 'Medusa',
  libraries: { '@medusajs/framework': ['Medusa', 'framework'], '@medusajs/medusa': ['Medusa', 'framework'] },
  entries: handlersInFiles(FILE),
}
