import { expect, test } from 'vitest'
import { PatternSearch } from './pattern-search.ts'

const TEXT = `import { Fetch } from 'net'
fetch('/orders')
app
  .get('/orders')
"→ GET http://orders"
getOrder(id).save()
`

test.each<[pattern: RegExp, ...possible: number[]]>([
  [/\bfetch\(/, 1],
  [/fetch/i, 0, 1],
  [/'[^']+'\s*\)$/, 1, 3],
  [/\.(get|post)\(/, 3],
  [/\.(?:get|save|\w+All)\(/, 3, 4, 5],
  [/\bget(?:Order)?s?\(/, 3, 5],
  [/\.get\((?<=\bapp\.get\()/],
  [/^(?!.*fetch)import\b/, 0],
  [/(save|get)\w+\(\w{2}\)\.\1/, 3, 4, 5],
  [/[gG][eE][tT] http/, 4],
  // Anything may match.
  [/\w+|\d/, 0, 1, 2, 3, 4, 5, 6],
  [/\x67et/, 0, 1, 2, 3, 4, 5, 6],
  [/(?!)/],
])('%s may only match the lines %j', (pattern, ...possible) => {
  const search = new PatternSearch([/orders/, pattern])
  const lines = search.possibleLines(TEXT).filter(({ patterns }) => patterns.includes(pattern))
  expect(lines.map(({ at }) => at)).toEqual(possible)
  expect(lines.map(({ text }) => text)).toEqual(possible.map((at) => TEXT.split('\n')[at]))
})

test('finds what a pattern needs across lines, if it searches the text as a whole', () => {
  const [chain, other] = [/\bapp\s*\.get\(/, /\bapp\s*\.post\(/]
  const search = new PatternSearch([chain, other])
  expect(search.possibleLines(TEXT)).toEqual([])
  expect([...search.possibleIn(TEXT)]).toEqual([chain])
})
