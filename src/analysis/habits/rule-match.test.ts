import { expect, test } from 'vitest'
import { asksIn, forbidsIn, matchRules, ruleScore, rulesFor } from './rule-match.ts'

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
])('finds the stance of a rule: %s (%j)', (text, kw, expected) => {
  expect(stance(text, ...kw)).toBe(expected)
})

test.each([
  ['Never call `console.log`.', ['console'], true],
  ["Don't use `crypto.randomUUID()`, `nanoid` or `uuid`.", ['nanoid'], true],
  ['Prefer Pydantic over marshmallow.', ['marshmallow'], true],
  ['No `fetch` in services.', ['fetch'], true],
  ['**Logging**: the back-end uses `logger`, not `console.log`.', ['console'], false],
  ['No `fetch` in hooks.', ['fetch'], false],
  ['In `src/orders`, code must not read `process.env` directly.', ['process.env'], true],
  ['In `apps/web`, code must not read `process.env` directly.', ['process.env'], false],
  ['Do not create new barrel files.', ['barrel'], true],
  ['Do not import the chart barrel directly.', ['barrel'], false],
  ['Wrap errors, and never log them with `console.log` alone.', ['console'], false],
  ['Never write `new Error(String(e))` twice.', ['string'], false],
])('%s forbids %j in a service: %j', (text, kw, isSo) => {
  expect(forbidsIn(['src/orders/place.service.ts'], text, kw)).toBe(isSo)
})

test('forbids a single method only if the code calls it', () => {
  const forbids = (code: string) =>
    forbidsIn(['a.py'], 'Never call `logger.error` for caught exceptions.', ['logger'], code)
  expect([forbids('logger.error(e)'), forbids('logger.info(e)')]).toEqual([true, false])
})

test.each([
  ['Run the linter; log with `logger`.', ['logger'], true],
  ['**Logging:** stdlib `log/slog` only.', ['log/slog'], true],
  ['Always throw our own AppError class.', ['apperror'], true],
  ['Validate with yup or zod.', ['zod'], true],
  ['Use zod in forms.', ['zod'], false],
  ['Use `logger.exception()` for caught exceptions.', ['logger'], false],
  ['Use `logger.info()` for all output.', ['logger'], true],
  ['Helpers may still use zod.', ['zod'], false],
  ['Use `toJson` for dates or prisma decimals.', ['prisma'], false],
  ['**`db`:** Schema and migrations, using Drizzle ORM.', ['orm'], false],
  ['Pull requests should be based off `main`.', ['requests'], false],
  ['Prefer arrow functions.', ['arrow'], false],
])('%s requires %j in a service: %j', (text, kw, isSo) => {
  expect(asksIn(['src/orders/place.service.ts'], text, kw)).toBe(isSo)
})

test('quotes only the relevant sentences, and ignores rules that only mention a path', () => {
  expect(ruleScore(LOGGING, ['console'])).toBe(3)
  expect(matchRules([rule('Always add them in packages/prisma/migrations.')], { kw: ['prisma'] }, 'X')).toEqual([])
  const long = `Handlers stay small. ${'They are short. '.repeat(20)}Use zod for input.`
  expect(matchRules([rule(long)], { kw: ['zod'] }, 'Input')).toEqual([
    { ...rule('Use zod for input.'), stance: 'prefers', concern: 'Input' },
  ])
  const [cut] = matchRules([rule(`Use zod ${'everywhere '.repeat(40)}`)], { kw: ['zod'] }, 'Input')
  expect(cut?.text).toMatch(/^Use zod .{200,230}everywhere…$/)
})
