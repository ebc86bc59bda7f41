import type { Random } from './random.ts'

/** The purpose of a module, which is also the name of its folder. */
export type Kind = 'lib' | 'data' | 'services' | 'jobs' | 'routes' | 'components'

/** A TypeScript module that isn't written yet. */
export interface Module {
  package: string
  kind: Kind
  /** The file name without extension, in kebab case. */
  name: string
  /** In Pascal case. */
  subject: string
  /** The names of its exported functions. */
  functions: readonly string[]
  /** The approximate length of the file. */
  lines: number
  imports: readonly Module[]
}

const VERBS = 'load find list create update archive count merge sync price check build group apply render'.split(' ')
const FIELDS = 'total quantity status region weight priority balance attempts duration'.split(' ')
const TABLES = 'invoices orders shipments customers accounts payments subscriptions tickets products stock'.split(' ')
const SERVICES = 'mail payments search maps'.split(' ')

export const pathOf = (module: Module): string =>
  `packages/${module.package}/src/${module.kind}/${module.name}.${module.kind === 'components' ? 'tsx' : 'ts'}`

/** Returns names for a module's functions. Functions for the same subject have similar names in all packages. */
export function functionNames(random: Random, kind: Kind, subject: string, lines: number): string[] {
  if (kind === 'components') return [`${subject}View`]
  const count = Math.min(VERBS.length, Math.max(1, Math.round(lines / 25)))
  const first = random.below(VERBS.length)
  return Array.from({ length: count }, (_, n) => `${VERBS[(first + n) % VERBS.length]}${subject}`)
}

export function textOf(random: Random, module: Module): string {
  const { kind, subject, functions, lines } = module
  const parts = [importsOf(module), recordOf(random, subject)]
  // Exported functions come first, followed by their helpers.
  for (let n = 0, left = lines - 25; left > 0 || n < functions.length; n++) {
    const size = random.between(6, 30)
    const name = functions[n] ?? `${VERBS[n % VERBS.length]}${subject}Part${n}`
    parts.push(functionOf(random, module, name, size, n < functions.length))
    left -= size + 3
  }
  if (kind === 'routes') parts.push(routesOf(random, module))
  return `${parts.join('\n\n')}\n`
}

function importsOf(module: Module): string {
  const known = {
    lib: "import { z } from 'zod'",
    data: "import type { Pool } from 'pg'",
    services: "import { logger } from '@platform/core/lib/logger'",
    jobs: "import cron from 'node-cron'",
    routes: "import express from 'express'",
    components: "import { useEffect, useState } from 'react'",
  }
  const own = module.imports.map((other) => {
    const names = other.functions.slice(0, 2).join(', ')
    return `import { ${names}, type ${other.subject} } from '${specifierOf(module, other)}'`
  })
  return [known[module.kind], ...own].join('\n')
}

function specifierOf(from: Module, to: Module): string {
  if (from.package !== to.package) return `@platform/${to.package}/${to.kind}/${to.name}`
  return from.kind === to.kind ? `./${to.name}` : `@/${to.kind}/${to.name}`
}

function recordOf(random: Random, subject: string): string {
  const fields = FIELDS.slice(random.below(5)).map((field) => `  ${field}: number`)
  return [`export interface ${subject} {`, '  id: string', ...fields, '}'].join('\n')
}

function functionOf(random: Random, module: Module, name: string, size: number, isShared: boolean): string {
  const body: string[] = []
  while (body.length < size) body.push(...statement(random, module))
  const start = isShared ? 'export ' : ''
  if (module.kind === 'components' && isShared) {
    const rows = Array.from(
      { length: 4 },
      () => `      <dd title="${random.of(FIELDS)}">{input.${random.of(FIELDS)}}</dd>`,
    )
    const markup = ['  return (', '    <dl>', ...rows, '    </dl>', '  )']
    return [`export function ${name}({ input, items }: Props) {`, ...body, ...markup, '}'].join('\n')
  }
  const takes = `input: ${module.subject}, items: ${module.subject}[] = []`
  return [`${start}async function ${name}(${takes}) {`, ...body, '  return input', '}'].join('\n')
}

export function statement(random: Random, module: Module): string[] {
  const field = random.of(FIELDS)
  const number = random.below(10_000)
  const draw = random.below(100)
  if (draw < 30 && module.imports.length > 0) {
    const other = random.of(module.imports)
    const called = other.kind === 'components' ? 'String' : random.of(other.functions.slice(0, 2))
    return [`  const ${field}${number} = await ${called}({ ...input, ${random.of(FIELDS)}: ${number} })`]
  }
  if (draw < 38) return effect(random, module.kind, number)
  if (draw < 50) return [`  // Whoever has no ${field} yet gets it with the next ${random.of(TABLES)}.`]
  if (draw < 62) return [`  if (input.${field} > ${number}) throw new Error('The ${field} is above ${number}.')`]
  if (draw < 80) return [`  const above${number} = items.filter((item) => item.${field} > ${number})`]
  return [
    '  for (const item of items) {',
    `    if (item.${field} < ${number}) continue`,
    `    item.${random.of(FIELDS)} += item.${field} * ${number % 17}`,
    '  }',
  ]
}

function effect(random: Random, kind: Kind, number: number): string[] {
  const table = random.of(TABLES)
  if (kind === 'data') {
    return random.below(2)
      ? [`  await db.query('UPDATE ${table} SET ${random.of(FIELDS)} = $1 WHERE id = $2', [${number}, input.id])`]
      : [`  const found${number} = await db.query('SELECT id FROM ${table} WHERE id = $1', [input.id])`]
  }
  if (kind === 'services')
    return [`  await fetch('https://${random.of(SERVICES)}.example.com/v1/${table}', { method: 'POST' })`]
  if (kind === 'components') return [`  const [shown${number}, show${number}] = useState(false)`]
  return [`  console.info('${table}', input.id, ${number})`]
}

function routesOf(random: Random, { name, functions }: Module): string {
  const routes = functions.map((fn, n) => {
    const method = random.of(['get', 'post', 'put', 'delete'])
    const handler = `async (request, response) => {\n  response.json(await ${fn}(request.body))\n}`
    return `router.${method}('/${name}/${n || ':id'}', ${handler})`
  })
  return ['export const router = express.Router()', ...routes].join('\n\n')
}

export function testOf(random: Random, module: Module): string {
  const imports = [
    "import { describe, expect, test } from 'vitest'",
    `import { ${module.functions.join(', ')} } from './${module.name}'`,
  ]
  const cases = casesOf(random, module, Math.max(2, Math.round(module.lines / 7)))
  return `${imports.join('\n')}\n\ndescribe('${module.name}', () => {\n${cases}\n})\n`
}

/** Returns tests for a module's functions, with four lines each. */
export function casesOf(random: Random, { functions }: Module, count: number): string {
  const cases = Array.from({ length: count }, () => {
    const fn = random.of(functions)
    const [field, value] = [random.of(FIELDS), random.below(100_000)]
    return [
      `  test('${fn} keeps a ${field} of ${value}', async () => {`,
      `    const input = { id: '${value}', ${field}: ${value} }`,
      `    expect(await ${fn}(input)).toMatchObject({ id: '${value}' })`,
      '  })',
    ].join('\n')
  })
  return cases.join('\n')
}

/** Returns the text after an edit that adds some statements and removes others. */
export function edited(random: Random, text: string, module: Module, added: number): string {
  const lines = text.split('\n')
  const starts = lines.flatMap((line, at) => (/^ {2}(?:const|await|if|for|return|\/\/) ?/.test(line) ? [at] : []))
  for (let left = added; left > 0 && starts.length > 0; ) {
    const at = random.of(starts)
    const more = Array.from({ length: random.between(1, 4) }, () => statement(random, module)).flat()
    // Keep everything in this element, so that the indexes of the other lines stay valid.
    const isWhole = /^ {2}(?:const above|const \w+ = await|\/\/)/.test(lines[at]!) && random.below(3) > 0
    lines[at] = [...more, ...(isWhole ? [] : [lines[at]])].join('\n')
    left -= more.length
  }
  return lines.join('\n')
}
