import { type Html, html } from '../kit/markup/html.ts'
import { icons } from '../kit/pieces/icons.ts'
import { plural } from '../kit/pieces/text.ts'
import { type LineState, renderTokens, tokenizeLine } from './highlight.ts'
import type { Language } from './languages.ts'
import { shownPart } from './long-lines.ts'

interface FenceLanguage {
  lang: Language | 'diff'
  /** The displayed language; empty if the block doesn't name one. */
  label: string
}

const WORDS: [words: string, lang: FenceLanguage['lang'], label?: string][] = [
  ['ts tsx typescript mts cts', 'js', 'TypeScript'],
  ['js jsx javascript mjs cjs node', 'js', 'JavaScript'],
  ['json jsonc json5', 'js', 'JSON'],
  ['graphql gql', 'gql', 'GraphQL'],
  ['sql psql pgsql postgres postgresql mysql sqlite', 'sql', 'SQL'],
  ['sh bash zsh shell console terminal fish', 'sh', 'Shell'],
  ['py python python3', 'py', 'Python'],
  ['rb ruby', 'rb', 'Ruby'],
  ['go golang', 'c', 'Go'],
  ['rs rust', 'c', 'Rust'],
  ['java', 'c', 'Java'],
  ['kt kotlin', 'c', 'Kotlin'],
  ['swift', 'c', 'Swift'],
  ['cs csharp c#', 'c', 'C#'],
  ['php', 'c', 'PHP'],
  ['c h', 'c', 'C'],
  ['cpp c++ cc hpp', 'c', 'C++'],
  ['yml yaml', 'sh', 'YAML'],
  ['toml', 'sh', 'TOML'],
  ['diff patch', 'diff', 'Diff'],
  // Labeled with their own word in capitals.
  ['html xml svg vue svelte css scss less', 'plain'],
]
const LANGUAGES = new Map<string, FenceLanguage>(
  WORDS.flatMap(([words, lang, label]) =>
    words.split(' ').map((word) => [word, { lang, label: label ?? word.toUpperCase() }] as const),
  ),
)

/** Returns the language named after the opening fence. */
export function fenceLang(info: string): FenceLanguage {
  const word = /^[^\s{]*/.exec(info.trim())![0].replace(/^\./, '').toLowerCase()
  return LANGUAGES.get(word) ?? { lang: 'plain', label: word }
}

/** The number of lines in a collapsed block. Blocks are only collapsed if that hides more than four lines. */
const FENCE_FOLD_LINES = 16

/** The label of the button that expands or collapses a long block. */
export function foldLabel(lines: number, isOpen: boolean): string {
  return isOpen ? 'Show less' : `Show all ${plural(lines, 'line')}`
}

/** Draws a block of code. `isOpen` returns whether the user has expanded the block with this text. */
export function codeBlockHtml(info: string, lines: readonly string[], isOpen: (code: string) => boolean): Html {
  const { lang, label } = fenceLang(info)
  const code = lines.slice(0, lines.findLastIndex((line) => line.trim() !== '') + 1)
  const isLong = code.length > FENCE_FOLD_LINES + 4
  const open = isLong && isOpen(code.join('\n'))
  return html`<div class="mdcode${isLong && ' fold'}${open && ' open'}"><div class="mdhead"><span>${label}</span><button type="button" data-mdcopy aria-label="Copy code">${icons.copy}<span>Copy</span></button></div><div class="mdlines">${lang === 'diff' ? code.map(diffLineHtml) : codeLinesHtml(code, lang)}</div>${
    isLong &&
    html`<button type="button" data-mdmore aria-expanded="${String(open)}">${foldLabel(code.length, open)}</button>`
  }</div>`
}

function codeLinesHtml(lines: readonly string[], lang: Language): Html[] {
  let state: LineState = null
  return lines.map((line) => {
    const { toks, st } = tokenizeLine(line, lang, state)
    state = st
    return html`<span class="cl">${renderTokens(toks)}</span>`
  })
}

function diffLineHtml(line: string): Html {
  const kind = (/^\+(?!\+\+)/.test(line) && ' a') || (/^-(?!--)/.test(line) && ' d') || (line.startsWith('@@') && ' h')
  return html`<span class="cl${kind}">${shownPart(line, (text) => html`${text}`)}</span>`
}
