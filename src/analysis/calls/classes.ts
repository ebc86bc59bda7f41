import { oncePer } from '../../../common/once.ts'
import { functionsOf } from '../../packs/registry.ts'
import { type Body, bodiesAround, bodiesOf } from '../text/bodies.ts'

const CLASS = /^[ \t]*(?:export\s+)?(?:default\s+)?(?:abstract\s+)?class\s+([\w$]+)/

export const classesOf = oncePer((lines: readonly string[]): readonly Body[] =>
  bodiesOf(
    lines,
    lines.flatMap((text, at) => {
      const [, name] = CLASS.exec(text) ?? []
      return name ? [{ name, line: at + 1 }] : []
    }),
  ),
)

/** A reading that returns the classes of a text, with the names of those that they extend. */
export function classesIn(text: string): (Body & { extended: string[] })[] {
  const lines = text.split('\n')
  return classesOf(lines).map((each) => {
    // `class Orders(CampMixin, views.ListView):`
    const [, bases = ''] = /\(([^()]*)\)/.exec(lines.slice(each.line - 1, each.line + 9).join(' ')) ?? []
    return { ...each, extended: /^\s*class\s+\w+\s*\(/.test(lines[each.line - 1]!) ? (bases.match(/\w+/g) ?? []) : [] }
  })
}

/** Returns the innermost class around a line. */
export const classAround = (classes: readonly Body[], line: number): string | undefined =>
  bodiesAround(classes)(line).findLast((each) => each.line < line)?.name

/** A reading that returns the methods of a text, each with its class. */
export function methodsIn(text: string, path: string): [method: string, owner: string][] {
  const classes = classesOf(text.split('\n'))
  return functionsOf(text, path).flatMap(({ name, line }): [string, string][] => {
    const owner = classAround(classes, line)
    return owner === undefined ? [] : [[name, owner]]
  })
}
