import type { Pack } from '../contract.ts'

export const nodeEnv: Pack = {
  id: 'typescript/node-env',
  name: 'Node.js environment',
  // `process.env.PORT = '80'` sets it, and `delete` removes it.
  ops: [
    {
      kind: 'env',
      re: /\bprocess\.env\.(?<!\bdelete process\.env\.)(\w+)\b(?!\s*=[^=])/,
      target: (match) => `env:${match[1]}`,
      verb: () => 'READ',
    },
  ],
}
