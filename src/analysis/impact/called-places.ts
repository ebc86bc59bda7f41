import { keeping } from '../../../common/once.ts'
import type { FunctionRef } from '../../packs/contract.ts'
import { languageOf } from '../../packs/registry.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { bareCode } from '../calls/bare-code.ts'
import type { Gone } from '../calls/name-sources.ts'
import { functionsAt, type Run } from '../reading/run.ts'

interface CalledPlace extends FunctionRef {
  /** The name that is used there. */
  as: string
  line: number
}

const WORD = /[\w$]+/g

const without = (line: string, name: string): string => line.replace(WORD, (word) => (word === name ? '_' : word))

/** Returns the places of a file that use names in `own`. For languages whose reader finds calls itself. */
export function calledPlaces(run: Run, gone: Gone, path: string, own: readonly string[]): CalledPlace[] {
  const text = run.textOf(path)
  const lines = bareCode(path, text).split('\n')
  const starts = [1, ...functionsAt(run, path).map(({ line }) => line), lines.length + 1]
  const callsIn = (piece: readonly string[]) =>
    languageOf(path).callsIn?.(path, text, piece.join('\n'), gone.filesWithGone, gone.names) ?? []
  return starts.slice(0, -1).flatMap((start, at) => {
    const piece = lines.slice(start - 1, starts[at + 1]! - 1)
    const words = piece.map((line) => new Set(line.match(WORD)))
    if (!words.some((each) => own.some((word) => each.has(word)))) return []
    // Cached, because methods of several types may have the same name.
    const linesWithout = keeping((name) => piece.map((line) => without(line, name)))
    const callsOn = keeping((place) => {
      const [name = '', index] = place.split(' ')
      return callsIn(linesWithout(name).with(Number(index), piece[Number(index)]!))
    })
    return callsIn(piece).flatMap((ref) => {
      const as = memberName(ref.fn)
      const places = words.flatMap((each, index) => (each.has(as) ? index : []))
      // Other types and packages may have a function with this name, too.
      const isClear =
        places.length === 1 || !own.includes(as) || !places.some((index) => piece[index]!.includes(`.${as}(`))
      const isMeant = (index: number) =>
        isClear || callsOn(`${as} ${index}`).some(({ file, fn }) => file === ref.file && fn === ref.fn)
      return places.filter(isMeant).map((index) => ({ ...ref, as, line: start + index }))
    })
  })
}
