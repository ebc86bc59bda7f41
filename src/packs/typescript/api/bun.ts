import type { Pack } from '../../contract.ts'

export const bun: Pack = {
  id: 'typescript/api/bun',
  name: 'Bun',
  libraries: { bun: ['Bun', 'framework'] },
  roles: [{ layer: 'entry', registers: /\bBun\.serve\b/ }],
}
