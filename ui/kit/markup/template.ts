/** An `html` template, split at its placeholders. */
export interface Template {
  /** The markup before the first placeholder. */
  start: string
  places: Place[]
}

export interface Place {
  /** The placeholder is in an attribute's value. */
  inValue: boolean
  /** The placeholder is the start of a URL in `href` or `src`. */
  link: boolean
  /**
   * If the placeholder is an attribute's whole value: the attribute's name and opening quote. The other parts of the
   * template don't contain them, so that the attribute can be omitted.
   */
  open: string
  /** The markup up to the next placeholder. */
  after: string
}

/** Throws if a placeholder is in a place where escaping isn't enough, such as a script or an unquoted attribute. */
export function compile(strings: readonly string[]): Template {
  const texts = [...strings]
  const places: Place[] = []
  let where: Where = { in: 'content' }
  for (const [at, text] of strings.slice(0, -1).entries()) {
    where = follow(where, text)
    const { attribute = '', quote = '', begins = false } = where.in === 'value' ? where : {}
    const fault = faultOf(where)
    if (fault) throw new Error(`${fault}: ${text.slice(-60)}\${…}`)
    const place: Place = {
      inValue: where.in === 'value',
      link: begins && /^(href|src)$/i.test(attribute),
      open: '',
      after: '',
    }
    if (begins && strings[at + 1]!.startsWith(quote)) {
      place.open = ` ${attribute}="`
      texts[at] = texts[at]!.replace(/\s*[^\s=]+\s*=\s*["']$/, '')
      texts[at + 1] = texts[at + 1]!.slice(1)
    }
    places.push(place)
    if (where.in === 'value') where = { ...where, begins: false }
  }
  for (const [at, place] of places.entries()) place.after = texts[at + 1]!
  return { start: texts[0]!, places }
}

type Where =
  | { in: 'content' }
  | { in: 'comment' }
  /** Inside a script or style. */
  | { in: 'code'; element: string }
  | { in: 'tag'; element: string }
  | { in: 'value'; element: string; attribute: string; quote: string; begins: boolean }

function faultOf(where: Where): string | undefined {
  if (where.in === 'tag') return 'A placeholder stands in a tag or in an attribute without quotes'
  if (where.in === 'code') return `A placeholder stands in a ${where.element}`
  if (where.in === 'value' && /^on/i.test(where.attribute)) return 'A placeholder stands in an event attribute'
  return undefined
}

/** Returns the position in the markup after another piece of it. */
function follow(where: Where, text: string): Where {
  let rest = text
  let now = where
  const cut = (pattern: RegExp) => {
    const found = pattern.exec(rest)
    rest = found ? rest.slice(found.index + found[0].length) : ''
    return found
  }
  while (rest) {
    if (now.in === 'content') {
      const tag = cut(/<(?:(!--)|([a-z/][^\s/>]*|$))/i)
      if (tag) now = tag[1] ? { in: 'comment' } : { in: 'tag', element: tag[2]!.toLowerCase() }
    } else if (now.in === 'comment') {
      if (cut(/-->/)) now = { in: 'content' }
    } else if (now.in === 'code') {
      if (cut(new RegExp(`</${now.element}`, 'i'))) now = { in: 'tag', element: `/${now.element}` }
    } else if (now.in === 'value') {
      if (cut(new RegExp(now.quote))) now = { in: 'tag', element: now.element }
      else now = { ...now, begins: false }
    } else {
      const element: string = now.element
      const next = cut(/>|([^\s=>/]+)\s*=\s*(["'])/)
      if (next?.[2]) now = { in: 'value', element, attribute: next[1]!, quote: next[2], begins: true }
      else if (next) now = /^(script|style)$/.test(element) ? { in: 'code', element } : { in: 'content' }
    }
  }
  return now
}
