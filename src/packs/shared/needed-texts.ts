/** A match contains at least one of these texts. They are in lower case, without white space. */
export type Choice = readonly string[]

/** The texts that a part of a pattern matches. */
interface Part {
  /** All texts that it matches, if there are few. */
  exact?: Choice
  /** A match contains a text of each choice. */
  needed: readonly Choice[]
}

const ANYTHING: Part = { needed: [] }
const NOTHING: Part = { exact: [''], needed: [] }
/** No text is enough for a match. */
const NEVER: Part = { needed: [[]] }
const MOST_TEXTS = 100
const SHORT = 3

/** Returns a higher number for texts that are rarer in code. Decorators are rare, in spite of their single character. */
const strengthOf = (texts: Choice): number =>
  Math.min(...texts.map((text) => (text.startsWith('@') ? SHORT : text.length)))

const strongest = (choices: readonly Choice[]): Choice =>
  choices.reduce((a, b) => (strengthOf(b) > strengthOf(a) ? b : a), [''])

/** Returns the choices that are worth looking for. */
function choicesOf({ exact, needed }: Part): readonly Choice[] {
  const all = exact ? [...needed, exact] : needed
  const long = all.filter((texts) => texts.every(({ length }) => length >= SHORT))
  if (long.length > 0) return long
  const best = strongest(all)
  return best.includes('') ? [] : [best]
}

const oneOf = (characters: string): Part => ({ exact: [...new Set(characters.toLowerCase())], needed: [] })

/** Thrown for rare syntax. */
class Unreadable extends Error {}

class PatternReader {
  #at = 0
  readonly #source: string

  constructor(source: string) {
    this.#source = source
  }

  alternatives(): Part {
    const parts = [this.#sequence()]
    while (this.#match(/\|/y)) parts.push(this.#sequence())
    if (parts.length === 1) return parts[0]!
    const exact = parts.flatMap((part) => part.exact ?? [])
    if (parts.every((part) => part.exact) && exact.length <= MOST_TEXTS) return { exact, needed: [] }
    return { needed: [parts.flatMap((part) => strongest(choicesOf(part)))] }
  }

  #sequence(): Part {
    const needed: Choice[] = []
    // All texts that the latest parts match together.
    let texts: Choice = ['']
    let isExact = true
    for (let next = this.#next; next && next !== '|' && next !== ')'; next = this.#next) {
      const part = this.#repeated(this.#part(next))
      needed.push(...part.needed)
      if (part.exact && part.exact.length * texts.length <= MOST_TEXTS) {
        texts = texts.flatMap((text) => part.exact!.map((end) => text + end))
      } else {
        needed.push(texts)
        texts = part.exact ?? ['']
        isExact = false
      }
    }
    return isExact ? { exact: texts, needed } : { needed: [...needed, texts] }
  }

  #part(next: string): Part {
    const letters = this.#match(/\w+(?![\w*+?{])|\w/y)
    if (letters) return { exact: [letters.toLowerCase()], needed: [] }
    if (this.#match(/\(\?!\)/y)) return NEVER
    if (next === '(') return this.#group()
    if (next === '[') return this.#characters()
    if (next === '\\') return this.#escaped()
    this.#at++
    if (next === '.') return ANYTHING
    if (' ^$'.includes(next)) return NOTHING
    if (next < ' ' || next > '~') throw new Unreadable()
    return oneOf(next)
  }

  #repeated(part: Part): Part {
    const repeats = '*+?{'.includes(this.#next || ' ') && this.#match(/(?:[*+?]|\{\d+(?:,\d*)?\})\??/y)
    if (!repeats || part === NOTHING) return part
    if (repeats.startsWith('?') && part.exact) return { exact: ['', ...part.exact], needed: [] }
    return /^(?:[*?]|\{0)/.test(repeats) ? ANYTHING : { needed: choicesOf(part) }
  }

  #group(): Part {
    const start = this.#match(/\((?!\?)|\(\?(?:[:=!]|<[=!]|<\w+>)/y)
    const part = this.alternatives()
    if (!start || !this.#match(/\)/y)) throw new Unreadable()
    if (start.endsWith('!')) return NOTHING
    return start.endsWith('=') ? { exact: [''], needed: choicesOf(part) } : part
  }

  #characters(): Part {
    const all = this.#match(/\[(?:\\.|[^\]\\])*\]/y)
    if (!all) throw new Unreadable()
    if (/^\[(?: |\\[tnvfrs])+\]$/.test(all)) return NOTHING
    return /^\[\w{1,4}\]$/.test(all) ? oneOf(all.slice(1, -1)) : ANYTHING
  }

  #escaped(): Part {
    if (this.#match(/\\[bBs]/y)) return NOTHING
    if (this.#match(/\\(?:[dDSwWnrtfv]|[1-9]\d*|k<\w+>)/y)) return ANYTHING
    const symbol = this.#match(/\\[^\w\s]/y)
    if (!symbol) throw new Unreadable()
    return oneOf(symbol.slice(1))
  }

  get #next(): string {
    return this.#source.charAt(this.#at)
  }

  #match(pattern: RegExp): string | undefined {
    pattern.lastIndex = this.#at
    const found = pattern.exec(this.#source)?.[0]
    this.#at += found?.length ?? 0
    return found
  }
}

/**
 * Returns texts without which a pattern can't match: one of each choice must be there, whatever its case, and with any
 * white space in it. Empty if there are none, or if the pattern has rare syntax.
 */
export function neededTexts(source: string): readonly Choice[] {
  try {
    return choicesOf(new PatternReader(source).alternatives())
  } catch (error) {
    if (error instanceof Unreadable) return []
    throw error
  }
}
