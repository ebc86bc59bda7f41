import type { Pack } from '../../contract.ts'

export const adonis: Pack = {
  id: 'typescript/api/adonis',
  name: 'AdonisJS',
  libraries: { '@adonisjs/core': ['AdonisJS', 'framework'] },
}
