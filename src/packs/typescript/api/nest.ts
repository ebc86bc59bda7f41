import type { EntryDefinition, Pack } from '../../contract.ts'
import { codeOf, partsBetween } from '../../shared/code.ts'
import { lineCounter } from '../../shared/line-counter.ts'
import { nest as example } from '../examples/servers.ts'

// `@Query()`, `@graphql.Query()`
const DECORATOR = /^[ \t]*@(?:\w+\.)?(\w+)\(/gm
const OPERATION = /^(?:Query|Mutation|Subscription)$/
// `@Query('orders')`, `@Query(() => [Order], { name: 'orders' })`
const OPERATION_NAME = /(?:^|\bname:\s*)['"`](\w+)['"`]/
const METHOD = /\s*(?:@[\w.]+\s+)*(?:(?:public|async)\s+)*([\w$]+)\s*\(/y

interface Decorator {
  name: string
  args: readonly string[]
  line: number
  /** The position after it. */
  end: number
  /** Decorators of the same class or method have the same number. */
  group: number
}

function decoratorsIn(text: string): Decorator[] {
  const code = codeOf(text, 'script')
  const lineOf = lineCounter(text)
  let [group, last] = [0, 0]
  return Array.from(code.bare.matchAll(DECORATOR), ({ 0: start, 1: name = '', index }) => {
    if (code.bare.slice(last, index).trim()) group++
    const open = index + start.length - 1
    last = (code.pair.get(open) ?? open) + 1
    return { name, args: partsBetween(code, open + 1, last - 1), line: lineOf(open), end: last, group }
  })
}

/** Only for resolvers: in a controller, `@Query()` decorates a parameter. */
function entries(text: string): EntryDefinition[] {
  if (!text.includes('@Resolver(')) return []
  const { bare } = codeOf(text, 'script')
  const all = decoratorsIn(text)
  const ends = new Map(all.map(({ group, end }) => [group, end]))
  return all.flatMap(({ name, args, line, group }): EntryDefinition[] => {
    if (!OPERATION.test(name)) return []
    METHOD.lastIndex = ends.get(group) ?? 0
    const [, method] = METHOD.exec(bare) ?? []
    const [field = method] = args.flatMap((arg) => OPERATION_NAME.exec(arg)?.[1] ?? [])
    return method && field ? [{ api: 'graphql', root: name, field, line }] : []
  })
}

export const nest: Pack = {
  id: 'typescript/api/nest',
  name: 'NestJS',
  libraries: { '@nestjs/core': ['NestJS', 'framework'] },
  // Services and modules import the framework, too.
  roles: [
    { layer: 'entry', registers: /@(?:\w+\.)?(?:\w*[cC]ontroller|Resolver|WebSocketGateway)\(|^@Route\(/m },
    // Angular has some of these interfaces, too.
    {
      layer: 'entry',
      registers:
        /@nestjs\/common['"](?=[\s\S]{0,3000}?\b(?:implements\s[^{]{0,200}\b(?:CanActivate|ExceptionFilter|NestInterceptor|NestMiddleware|PipeTransform)\b|class\s+\w+Guard\s+extends\b))/,
    },
  ],
  entries,
  example: { api: [example] },
}
