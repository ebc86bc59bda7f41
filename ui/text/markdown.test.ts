import { expect, test } from 'vitest'
import type { Image } from '../../common/records/comments.ts'
import { html } from '../kit/markup/html.ts'
import { plainText } from './inline.ts'
import { imagesIn, markdownHtml } from './markdown.ts'
import { refLabel } from './refs.ts'

const image = (name: string): Image => ({ hash: name, ext: 'png', name })
const render = (text: string, ...images: string[]) =>
  markdownHtml(
    text,
    {
      place: (ref) => html`<i>${refLabel(ref)}</i>`,
      media: ({ name }, label) => html`<img name="${name}" alt="${label}">`,
      remote: (address, label) => html`<a title="${address}">${label}</a>`,
      isOpen: (code) => code.startsWith('open'),
    },
    images.map(image),
  ).text

test.each([
  ['# About C# ##\n---\none\ntwo', '<p class="mdh">About C#</p><hr><p>one<br>two</p>'],
  ['> a\n>> b', '<blockquote><p>a</p><blockquote><p>b</p></blockquote></blockquote>'],
  ['3. a\n4) b\n- c', '<ol start="3"><li><p>a</p></li><li><p>b</p></li></ol><ul><li><p>c</p></li></ul>'],
  ['- a\n\n  more\n  - b\n\nend', '<ul><li><p>a</p><p>more</p><ul><li><p>b</p></li></ul></li></ul><p>end</p>'],
  [
    '| a | b |\n|---|:-:|\n| 1 |\n| 1 | 2 | 3 |',
    '<div class="mdtable"><table><thead><tr><th>a</th><th>b</th></tr></thead><tbody><tr><td>1</td><td colspan="1"></td></tr><tr><td>1</td><td>2</td></tr></tbody></table></div>',
  ],
  ['a\n|---|\nb', '<p>a<br>|---|<br>b</p>'],
  ['<decision>no</decision>So:<message to="x">\n\n\n\nyes</message>', '<p>So:</p><p>yes</p>'],
  ['<script>x</script>', '<p>&lt;script&gt;x&lt;/script&gt;</p>'],
])('renders %j', (text, markup) => {
  expect(render(text)).toBe(markup)
})

test('renders the boxes of tasks', () => {
  const said = render('- [x] src/a.ts:3\n- [ ] b').replace(/<[^>]+>/g, ' ')
  expect(said.split(/\s+/).filter(Boolean)).toEqual(['☑', 'a.ts:3', '☐', 'b'])
})

/** Returns the lines of all code blocks, and the other texts in each block. */
function code(text: string) {
  const lines = [...render(text).matchAll(/<span class="cl( \w)?">(.*?)<\/span>(?=<span class="cl|<\/div>)/g)]
  const [, label] = /<div class="mdhead"><span>(.*?)</.exec(render(text)) ?? []
  return [label, ...lines.map(([, kind = '', line = '']) => `${kind.trim()}|${line.replace(/<[^>]+>/g, '')}`)]
}

test('keeps the text of fenced code and of diffs without a fence', () => {
  expect(code('```tsx {1}\n    a(\n\t\t\t b)\n\n```\nafter')).toEqual(['TypeScript', '|a(', '|\t b)'])
  expect(code('````Dockerfile\n```\nFROM a')).toEqual(['dockerfile', '|```', '|FROM a'])
  expect(code('~~~svg\n<b>')).toEqual(['SVG', '|&lt;b&gt;'])
  expect(code('- old\n+ new\n')).toEqual(['Diff', 'd|- old', 'a|+ new'])
  expect(render('```npm i``` runs it')).toContain('runs it</p>')
  expect(render('- old\n- new')).toContain('<ul>')
})

test('collapses blocks of more than 20 lines until the user expands them', () => {
  const block = (lines: number, first = 'a') => render(`\`\`\`\n${first}${'\na'.repeat(lines - 1)}\n\`\`\``)
  expect(block(20)).not.toContain('data-mdmore')
  expect(block(21)).toContain('Show all 21 lines')
  expect(block(21, 'open')).toMatch(/class="mdcode fold open".*Show less/)
})

test('shows attached images where the text refers to them', () => {
  const table = '| Before | After |\n|---|---|\n| ![](/tmp/1.png) | ![new](</tmp/my 11.png>) |'
  expect(render(table, '1.png', 'my 11.png')).toBe(
    '<div class="mdfig"><figure><img name="1.png" alt="Before"><figcaption>Before</figcaption></figure>' +
      '<figure><img name="my 11.png" alt="new"><figcaption>After</figcaption></figure></div>',
  )
  expect(render('![a](x/11.png)', '1.png')).toContain('<span class="mdimgph" title="x/11.png">11.png</span>')
  expect(render('![a](https://a.b/c.png)')).toContain('<a title="https://a.b/c.png">a</a>')
})

test.each([
  ['![](/tmp/a.png)', ['a.png']],
  ['| Before | After |\n|---|---|\n| ![](/tmp/a.png) | |', ['a.png']],
  ['I took ![the page](/tmp/a.png) for you.', []],
  ['- ![](/tmp/a.png)\n\n> ![](</tmp/a.png>)\n\nSee [this](/tmp/a.png) (a.png).', []],
])('finds the attached images in %j: %j', (text, shown) => {
  expect([...imagesIn(text, [image('a.png')])].map(({ name }) => name)).toEqual(shown)
})

test('removes separators that are left over from separately attached images', () => {
  expect(render('Here they are: · · |\n| · |', 'a.png')).toBe('<p>Here they are:</p>')
  expect(render('Here: · ·\n\n| a | b |')).toBe('<p>Here: · ·</p><p>a · b</p>')
})

test('renders deeply nested blocks as text', () => {
  for (const mark of ['> ', '- ', '1. ']) {
    const markup = render(`${mark.repeat(5000)}deep`)
    expect(markup).toContain('deep')
    expect(markup.length).toBeLessThan(50_000)
  }
})

// This runs out of time if the duration grows with the square of the length.
test.each([
  ...[
    '*',
    '**a ',
    '_',
    '~',
    '`',
    '[',
    '[a](',
    '![',
    '【F:',
    'a+',
    'a/',
    'https://',
    ' ',
    '\t',
    '> ',
    '#',
    '# ',
    '- ',
    '|',
    '·',
  ],
  ...['\n', '-\n', '- a\n\n', '> \n', '|a\n', '|--|--\n', '```\n', '<decision>', '<message ', '+ a\n'],
])('renders a long text of %j in linear time', (mark) => {
  expect(render(`x${mark.repeat(300_000 / mark.length)}x`)).toContain('x')
  expect(plainText(mark.repeat(300_000 / mark.length))).toBeDefined()
})
