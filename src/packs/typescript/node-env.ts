import type { Pack } from '../contract.ts'

export const nodeEnv: Pack = {
  id: 'typescript/node-env',
  name: 'Node.js environment',
  ops: [{ kind: 'env', re: /\bprocess\.env\.(\w+)/, target: (match) => `env:${match[1]}`, verb: () => 'READ' }],
}
