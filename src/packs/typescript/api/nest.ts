import type { EntryDefinition, Pack } from '../../contract.ts'
import { joinPath } from '../../shared/http.ts'
import { nest as example } from '../examples/servers.ts'
import { matchingLines } from '../lines.ts'

const CONTROLLER = /@Controller\(\s*(?:(?:\{[^}]*?\bpath:\s*)?(['"`])(.*?)\1)?/
const ROUTE = /^\s*@(Get|Post|Put|Patch|Delete|All|Head|Options)\(\s*(?:(['"`])(.*?)\2)?/
const OPERATION = /^\s*@(Query|Mutation|Subscription)\(/
const OPERATION_NAME = /\bname:\s*['"`](\w+)['"`]/
const METHOD = /^\s*(?:(?:public|async)\s+)*([\w$]+)\s*\(/
const DECORATORS = 7

function entries(text: string): EntryDefinition[] {
  const resolves = text.includes('@Resolver(')
  if (!resolves && !text.includes('@Controller(')) return []
  return [...routes(text), ...(resolves ? operations(text) : [])].sort((a, b) => a.line - b.line)
}

function routes(text: string): EntryDefinition[] {
  const base = CONTROLLER.exec(text)?.[2] ?? ''
  return matchingLines(text, ROUTE).map(({ match, line }) => ({
    api: 'http',
    root: (match[1] ?? '').toUpperCase(),
    field: joinPath(base, match[3] ?? ''),
    line,
  }))
}

/** Only in resolvers: in a controller `@Query()` stands before a parameter. */
function operations(text: string): EntryDefinition[] {
  const lines = text.split('\n')
  return matchingLines(text, OPERATION).flatMap(({ match, line }): EntryDefinition[] => {
    const method = lines.slice(line, line + DECORATORS).flatMap((each) => METHOD.exec(each)?.[1] ?? [])[0]
    const field = OPERATION_NAME.exec(match.input)?.[1] ?? method
    return method && field ? [{ api: 'graphql', root: match[1] ?? '', field, line }] : []
  })
}

export const nest: Pack = {
  id: 'typescript/api/nest',
  name: 'NestJS',
  libraries: { '@nestjs/core': ['NestJS', 'framework'] },
  // Services and modules import the framework too, so an import tells nothing.
  roles: [{ layer: 'entry', registers: /@(?:Controller|Resolver|WebSocketGateway)\(/ }],
  entries,
  example: { api: [example] },
}
