import { languageOf } from '../../packs/registry.ts'
import { filled, NO_CODE } from '../../packs/shared/code.ts'

export const blank = (text: string): string => filled(text, ' ')

/** Blanks out comments and strings, but not the expressions inside template strings and f-strings. */
export function bareCode(path: string, text: string): string {
  const { syntax } = languageOf(path)
  const isPython = syntax === 'python'
  return text.replace(NO_CODE[syntax], (found, index: number) => {
    const computes = isPython ? /[fF]/.test(text[index - 1] ?? '') : found.startsWith('`')
    return computes ? withoutText(found, isPython ? /\{[^{}]*\}/g : /\$\{[^{}]*\}/g) : blank(found)
  })
}

function withoutText(string: string, computed: RegExp): string {
  let [code, end] = ['', 0]
  for (const { 0: piece, index } of string.matchAll(computed)) {
    code += blank(string.slice(end, index)) + piece
    end = index + piece.length
  }
  return code + blank(string.slice(end))
}
