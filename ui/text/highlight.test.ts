import { expect, test } from 'vitest'
import { guessStartState, type LineState, lineStartStates, renderTokens, tokenizeLine } from './highlight.ts'
import { highlightLanguage, type Language } from './languages.ts'

test.each([
  ['src/app.test.tsx', 'js'],
  ['config.yaml', 'js'],
  ['docker/Dockerfile', 'sh'],
  ['lib/tasks/pay.rake', 'rb'],
  ['src/main.hpp', 'c'],
  ['README.md', 'plain'],
  ['main.GO', 'plain'],
])('highlights %s as %s', (path, language) => {
  expect(highlightLanguage(path)).toBe(language)
})

/** Returns the pieces that have a class, each as "class:text". */
function highlighted(text: string, language: Language = 'js', state: LineState = null): string {
  const { toks } = tokenizeLine(text, language, state)
  expect(toks.map((token) => token.t).join('')).toBe(text)
  const shown = toks.filter((token) => token.c && !/^tk-[ox]$/.test(token.c))
  return shown.map(({ t, c }) => `${c.replace('tk-', '').replace(' ', '.')}:${t}`).join(' ')
}

test.each<[text: string, pieces: string, language?: Language]>([
  ['const a = 0x1f + 1_000.5e3n // b', 'k:const id:a n:0x1f n:1_000.5e3n c:// b'],
  ['load<Map>(x) if (y) A::b', 'f.id:load t.id:Map id:x k:if id:y t.id:A id:b'],
  ['{ size?: 3, größe: 12px }', 'p.id:size n:3 p.id:größe id:px'],
  [`x = "it's \\" // " + 'open`, `id:x s:"it's \\" // " s:'open`],
  ['a /*/ b */ c', 'id:a c:/*/ b */ id:c'],
  ['`a\\`$b` + c', 's:` s:a\\`$b` id:c'],
  ["import a from './a'", "k:import id:a k:from s.mod:'./a'"],
  ['SELECT Count(x) -- y', 'k:SELECT k:Count id:x c:-- y', 'sql'],
  ['Total: f(1)', 'id:Total f.id:f n:1', 'sql'],
  [`x = rb'''a''' + '"""'`, `id:x s:rb''' s:a''' s:'"""'`, 'py'],
])('highlights %s', (text, pieces, language) => {
  expect(highlighted(text, language)).toBe(pieces)
})

test('keeps a character of two code units whole', () => {
  expect(tokenizeLine('😀;', 'js', null).toks.map((token) => token.t)).toEqual(['😀', ';'])
})

test('shows the beginning of a very long line, and how much follows', () => {
  const shown = (text: string, mark?: [number, number]) => renderTokens(tokenizeLine(text, 'js', null).toks, mark).text
  const rest = (count: string) => `<i class="rest" data-rest=" … ${count}"></i>`
  expect(shown('['.repeat(20_000))).not.toContain('rest')
  expect(shown('a'.repeat(20_001))).toBe(`<span class="id">${'a'.repeat(20_000)}</span>${rest('1 more character')}`)
  const marked = shown(';'.repeat(5_000_000), [19_999, 30_000])
  expect(marked.endsWith(`<mark><span class="tk-x">;</span></mark>${rest('4,980,000 more characters')}`)).toBe(true)
  // Only a string or comment without an end continues on the next line.
  const long = ';'.repeat(30_000)
  expect(['`', '`;`', '`;`; `', '/*'].map((start) => tokenizeLine(start + long, 'js', null).st)).toEqual([
    'tpl',
    null,
    'tpl',
    'block',
  ])
})

test('continues comments and strings on the next line', () => {
  const lines = ['a /* b', 'c `', '*/ `x', "y'"]
  expect(lineStartStates(lines, 'js')).toEqual([null, 'block', 'block', 'tpl'])
  expect(highlighted('y` + z', 'js', 'tpl')).toBe('s:y` id:z')
  expect(lineStartStates(['"""a', "b '''", '"""', 'c'], 'py').map(Boolean)).toEqual([false, true, true, false])
})

test.each<[string, LineState, Language?]>([
  ['  `);', 'tpl'],
  ['`a`', null],
  [' * the end */', 'block'],
  ['a / b */', null],
  ['*/ /* again', null],
  ['*/', null, 'py'],
  ['  select 1\n`\nrun()', 'tpl'],
  ['run(`\n`)', null],
  [' * of an order\n *\n */\nrun()', 'block'],
  [' * of an order\n * and more', 'block'],
  ['  *\nfrom orders', null, 'sql'],
])('guesses from %s at the start of a hunk that its state is %s', (text, state, language = 'js') => {
  expect(guessStartState(text.split('\n'), language)).toBe(state)
})

test('splits tokens at the ends of a mark, and escapes them', () => {
  const { toks } = tokenizeLine('let a<b', 'js', null)
  expect(renderTokens(toks, [1, 6]).text).toBe(
    '<span class="tk-k">l</span><mark><span class="tk-k">et</span> <span class="id">a</span><span class="tk-o">&lt;</span></mark><span class="id">b</span>',
  )
  expect(renderTokens(toks, [2, 2]).text).not.toContain('mark')
})
