import { functionsOf } from '../../packs/registry.ts'
import { type Body, bodiesAround, bodiesOf } from '../text/bodies.ts'

const CLASS = /^[ \t]*(?:export\s+)?(?:default\s+)?(?:abstract\s+)?class\s+([\w$]+)/

export const classesOf = (lines: readonly string[]): Body[] =>
  bodiesOf(
    lines,
    lines.flatMap((text, at) => {
      const [, name] = CLASS.exec(text) ?? []
      return name ? [{ name, line: at + 1 }] : []
    }),
  )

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
