import type { Pack } from '../contract.ts'

export const nodeEnv: Pack = {
  id: 'typescript/node-env',
  name: 'Node.js environment',
  // `process.env.PORT = '80'` sets it.
  ops: [
    {
      kind: 'env',
      re: /\bprocess\.env\.(\w+)\b(?!\s*=[^=])/,
      target: (match) => `env:${match[1]}`,
      verb: () => 'READ',
    },
  ],
}
