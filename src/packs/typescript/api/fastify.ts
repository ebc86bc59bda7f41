import type { Pack } from '../../contract.ts'
import { fastify as example } from '../examples/servers.ts'

const CALL = String.raw`\.(?:get|post|put|patch|delete|all|route)\(\s*['"\`{]`
// Clients of other servers are often called `instance`, too.
const ROUTE = new RegExp(String.raw`\bfastify${CALL}|^(?=[^]*?fastify)[^]*?\binstance${CALL}`, 'i')

export const fastify: Pack = {
  id: 'typescript/api/fastify',
  name: 'Fastify',
  libraries: { fastify: ['Fastify', 'framework'] },
  roles: [{ layer: 'entry', registers: ROUTE, imports: /^fastify$/ }],
  example: { api: [example] },
}
