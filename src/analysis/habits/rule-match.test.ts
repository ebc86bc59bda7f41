import { expect, test } from 'vitest'
import { forbidsPlainly, matchRules, ruleScore, rulesFor } from './rule-match.ts'

const rule = (text: string) => ({ file: 'AGENTS.md', line: 1, section: '', text })
const stance = (text: string, ...kw: string[]) => rulesFor([rule(text)], { kw }, 'X')[0]?.stance

const LOGGING = "Log with `logger`, don't use `console.log` in application code."
const RAW = ['raw sql', '$queryraw']

test.each<[string, string[], string | undefined]>([
  [LOGGING, ['console'], 'forbids'],
  [LOGGING, ['logger', 'pino'], 'prefers'],
  ["Don't use `console.log`, use `logger`.", ['console'], 'forbids'],
  ["Don't use `console.log`, use `logger`.", ['logger'], 'prefers'],
  ['Never call `app.use` without helmet.', ['helmet'], 'forbids'],
  ["Don't use axios, got or ky.", ['ky'], 'forbids'],
  ['Don’t use axios — always use fetch() instead.', ['fetch'], 'prefers'],
  ['Look at the console; it is the same moment.', ['console', 'moment'], undefined],
  ['No raw SQL in services.', RAW, 'forbids'],
  ['Use Prisma, not raw SQL.', RAW, 'forbids'],
  ['Use raw SQL only when the ORM cannot express the query.', RAW, 'conditional'],
  ['Use raw SQL only when the ORM cannot express the query.', ['prisma', 'orm'], 'prefers'],
  ['It joins the tables.', ['joi'], undefined],
  ['Keep all loggers in one place.', ['logger'], 'prefers'],
  ['Never throw a PaymentError.', ['*error'], 'forbids'],
  ['Avoid duplicating logger context fields.', ['logger'], undefined],
  ['Never use dynamic Prisma transactions.', ['prisma'], undefined],
])('%s (%j)', (text, kw, expected) => {
  expect(stance(text, ...kw)).toBe(expected)
})

test.each([
  ['Never call `console.log`.', true],
  ['Wrap errors, and never log them with `console.log` alone.', false],
])('%s forbids just that: %j', (text, isPlain) => {
  expect(forbidsPlainly(text, ['console'])).toBe(isPlain)
})

test('quotes the sentences that direct, and drops what only mentions a path', () => {
  expect(ruleScore(LOGGING, ['console'])).toBe(3)
  expect(matchRules([rule('Always add them in packages/prisma/migrations.')], { kw: ['prisma'] }, 'X')).toEqual([])
  const long = `Handlers stay small. ${'They are short. '.repeat(20)}Use zod for input.`
  expect(matchRules([rule(long)], { kw: ['zod'] }, 'Input')).toEqual([
    { ...rule('Use zod for input.'), stance: 'prefers', concern: 'Input' },
  ])
  const [cut] = matchRules([rule(`Use zod ${'everywhere '.repeat(40)}`)], { kw: ['zod'] }, 'Input')
  expect(cut?.text).toMatch(/^Use zod .{200,230}everywhere…$/)
})
