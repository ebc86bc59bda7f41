type YamlValue = string | number | boolean | null | readonly YamlValue[] | YamlTable
interface YamlTable {
  readonly [key: string]: YamlValue
}

interface Line {
  indent: number
  text: string
}

// Long texts are data.
const LONGEST = 500_000
const MOST_LEVELS = 50
// `path: /orders`, `"path": /orders`, `path:`
const ENTRY = /^(?:"([^"]*)"\s*|'([^']*)'\s*|(?!["'[{&*!|>])((?:[^:]|:(?=\S))+)):(?:\s+(.*))?$/
const ITEM = /^-(?:\s+(.*))?$/
// A value may start with its type or a name: `!Ref Orders`, `&defaults`
const PREFIX = /^(?:[!&][^\s,[\]{}]*\s*)+/
const COMMENT = /(?:^|\s)#.*$/
const STRINGS = /"(?:\\.|[^"\\])*"|'(?:''|[^'])*'/g

/** Reads the configuration files that people write. References and merged tables stay unknown (null). */
export function parseYaml(text: string): YamlValue {
  return text.length > LONGEST ? null : new YamlParser(linesOf(text)).block()
}

const linesOf = (text: string): Line[] =>
  text.split('\n').flatMap((line) => {
    const content = withoutComment(line).trimEnd()
    const start = content.trimStart()
    return start && !/^(?:---|%)/.test(content) ? [{ indent: content.length - start.length, text: start }] : []
  })

function withoutComment(line: string): string {
  if (!line.includes('#')) return line
  const plain = line.replace(STRINGS, ({ length }) => '~'.repeat(length))
  return line.slice(0, plain.length - (COMMENT.exec(plain)?.[0].length ?? 0))
}

class YamlParser {
  readonly #lines: Line[]
  #at = 0

  constructor(lines: Line[]) {
    this.#lines = lines
  }

  block(levels = MOST_LEVELS): YamlValue {
    const first = this.#lines[this.#at]
    if (!first || levels === 0) return null
    if (ITEM.test(first.text)) return this.#list(first.indent, levels)
    if (ENTRY.test(first.text)) return this.#table(first.indent, levels)
    this.#at++
    return this.#inline(first.text, first.indent)
  }

  #list(indent: number, levels: number): YamlValue[] {
    const items: YamlValue[] = []
    for (let line = this.#lines[this.#at]; line?.indent === indent; line = this.#lines[this.#at]) {
      const [all, text] = ITEM.exec(line.text) ?? []
      if (all === undefined) break
      if (text === undefined) {
        this.#at++
        items.push(this.#below(indent + 1, levels))
      } else {
        // `- path: /orders` starts a table in its own line.
        this.#lines[this.#at] = { indent: indent + all.length - text.length, text }
        items.push(this.block(levels - 1))
      }
    }
    return items
  }

  #table(indent: number, levels: number): YamlTable {
    const entries: [string, YamlValue][] = []
    for (let line = this.#lines[this.#at]; line?.indent === indent; line = this.#lines[this.#at]) {
      const [, double, single, plain = '', given = ''] = ENTRY.exec(line.text) ?? []
      if (!ENTRY.test(line.text)) break
      this.#at++
      const value = given.replace(PREFIX, '')
      entries.push([
        double ?? single ?? plain.trim(),
        value ? this.#inline(value, indent) : this.#below(indent, levels),
      ])
    }
    return Object.fromEntries(entries)
  }

  /** Reads the value below a key. The items of a list may have the same indentation as the key. */
  #below(indent: number, levels: number): YamlValue {
    const next = this.#lines[this.#at]
    const isBelow = next && (next.indent > indent || (next.indent === indent && ITEM.test(next.text)))
    return isBelow ? this.block(levels - 1) : null
  }

  /** Reads a value that starts in the line of its key, and may continue below. */
  #inline(start: string, indent: number): YamlValue {
    const more: string[] = []
    for (let line = this.#lines[this.#at]; line && line.indent > indent; line = this.#lines[this.#at]) {
      more.push(line.text)
      this.#at++
    }
    if (/^[|>]/.test(start)) return more.join(start.startsWith('|') ? '\n' : ' ')
    const text = [start, ...more].join(' ')
    return /^[[{]/.test(text) ? flowValue(text) : scalar(text)
  }
}

/** Reads `{ path: /orders, method: get }` and `[a, b]`. */
function flowValue(text: string): YamlValue {
  const tokens =
    text.match(/"(?:\\.|[^"\\])*"|'(?:''|[^'])*'|[[\]{},]|:(?=\s|$)|[^\s[\]{},:](?:[^[\]{},:]|:(?!\s|$))*/g) ?? []
  let at = 0
  const skip = (token: string) => tokens[at] === token && !!++at
  const value = (levels: number): YamlValue => {
    if (levels === 0) return null
    if (skip('[')) {
      const items: YamlValue[] = []
      while (at < tokens.length && !skip(']')) if (!skip(',')) items.push(value(levels - 1))
      return items
    }
    if (skip('{')) {
      const entries: [string, YamlValue][] = []
      while (at < tokens.length && !skip('}')) {
        if (skip(',')) continue
        const key = `${scalar(tokens[at++] ?? '')}`
        if (key) entries.push([key, skip(':') ? value(levels - 1) : null])
      }
      return Object.fromEntries(entries)
    }
    return scalar(tokens[at++] ?? '')
  }
  return value(MOST_LEVELS)
}

function scalar(given: string): string | number | boolean | null {
  const text = given.trim().replace(PREFIX, '')
  if (/^["']/.test(text)) return text.slice(1, -1).replace(text.startsWith('"') ? /\\(.)/g : /'(')/g, '$1')
  if (/^(?:null|~|\*.*)?$/.test(text)) return null
  if (/^(?:true|false)$/.test(text)) return text === 'true'
  return /^-?(?:0|[1-9]\d*)(?:\.\d+)?$/.test(text) ? Number(text) : text
}
