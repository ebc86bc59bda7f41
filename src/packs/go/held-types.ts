import { once } from '../../../common/once.ts'

/** The type is empty for the result of `orders.New()`, which has any type of that package. */
export type Held = { type: string; pkg?: string }
/** Lazy, because the first shapes usually tell. */
export interface HeldTypes {
  /** Types by name, for each way to declare them. The most reliable one comes first. */
  shapes: readonly (() => ReadonlyMap<string, Held>)[]
  /** Names of objects, by the variable that gets the result of one of their methods. */
  results: () => ReadonlyMap<string, string>
  /** Names of variables and fields, by the variable that gets their value or one of their elements. */
  copied: () => ReadonlyMap<string, string>
}

const TYPE = String.raw`\*?(?:\[\]\*?)?(?:([a-z]\w*)\.)?([A-Z]\w*)`
// Reads the names backwards, so that a long list is only scanned once.
const NAMES = String.raw`:?=(?<=((?:\w+\s*,\s*)*\w+)\s*:?=)\s*`
const ASSIGNED = String.raw`${NAMES}&?(?:([a-z]\w*)\.)?`
const SHAPES = [
  new RegExp(String.raw`${ASSIGNED}([A-Z]\w*)\s*\{`, 'g'),
  new RegExp(String.raw`\bvar\s+(\w+)\s+${TYPE}`, 'g'),
  // `new(Order)`, `value.(*Order)`, `parse[*Order](text)`
  new RegExp(String.raw`${NAMES}(?:new\(|[\w.]+\[|[\w.]+\.\()${TYPE}[)\]]`, 'g'),
  new RegExp(String.raw`${ASSIGNED}New([A-Z]\w*|)\(`, 'g'),
  new RegExp(String.raw`[(,]\s*(\w+)\s+${TYPE}(?=\s*[,)])`, 'g'),
  // The receiver's type may be in lower case.
  /^func[ \t]*\((\w+)[ \t]+\*?()([a-z]\w*)\)/gm,
]
const HAS_FIELDS = /\bstruct\b|\bvar[ \t]*\(/
const FIELDS = [
  new RegExp(String.raw`^[ \t]+(\w+)[ \t]+${TYPE}[ \t]*(?:${'`'}|//|$)`, 'gm'),
  // An embedded type, after which the field is named
  new RegExp(String.raw`(?:^[ \t]+|\bstruct[ \t]*\{[ \t]*)()${TYPE}[ \t]*(?:${'`'}|//|\}|$)`, 'gm'),
]

// `for _, order := range shop.orders {`, `orders := shop.orders`
const COPIED =
  /:=(?<=\b(\w+)[ \t]*:=)[ \t]*(?:range[ \t]+)?(?:\w+\.)*([A-Za-z_]\w*)(?:\[[^\]\n]*\])?[ \t]*(?:\{[ \t]*)?$/gm

// `flags := cmd.Flags()`
const RESULT = /:=(?<=\b(\w+)(?:[ \t]*,[ \t]*\w+)*[ \t]*:=)[ \t]*(?:\w+\.)*([A-Za-z_]\w*)\.\w+\(/g

export const heldTypes = (text: string): HeldTypes => ({
  shapes: [...SHAPES, ...(HAS_FIELDS.test(text) ? FIELDS : [])].map((shape) =>
    once(() => {
      const held = new Map<string, Held>()
      for (const [, names = '', pkg, type = ''] of text.matchAll(shape))
        for (const name of (names || type).split(/\s*,\s*/)) if (!held.has(name)) held.set(name, { type, pkg })
      return held
    }),
  ),
  results: once(() => new Map(Array.from(text.matchAll(RESULT), ([, name = '', from = '']) => [name, from]))),
  copied: once(() => new Map(Array.from(text.matchAll(COPIED), ([, name = '', from = '']) => [name, from]))),
})

/** Searches the piece before the file, because other functions may have a variable with the same name. */
export function typeOf(name: string, piece: HeldTypes, file: HeldTypes, copies = 2): Held | undefined {
  const from = copies > 0 ? piece.copied().get(name) : undefined
  const copied = from && from !== name ? typeOf(from, piece, file, copies - 1) : undefined
  if (copied) return copied
  for (const held of [...piece.shapes, ...file.shapes]) {
    const found = held().get(name)
    if (found) return found
  }
  return undefined
}

const STRUCT = /^type[ \t]+(\w+)[ \t]+struct[ \t]*\{([^{}]*)\}/gm
const EMBEDDED = /^[ \t]*\*?(\w+)\.\w+[ \t]*(?:`.*|\/\/.*)?$/gm

/** Returns the packages of the types that each struct of a text embeds. */
export const embeddedPackages = (text: string): ReadonlyMap<string, readonly string[]> =>
  new Map(
    Array.from(text.matchAll(STRUCT), ([, name = '', fields = '']) => [
      name,
      Array.from(fields.matchAll(EMBEDDED), ([, pkg = '']) => pkg),
    ]),
  )
