import { jsonIn } from '../../../common/json-values.ts'
import { withoutThinking } from '../models/answer.ts'

/** Returns the intro and the complete steps of an answer that is still being written, or was cut off. */
export function partialWalk(answer: string): { intro?: string; steps: unknown[] } | undefined {
  const text = withoutThinking(answer)
  const intro = jsonIn(/"intro"\s*:\s*("(?:[^"\\]|\\.)*")/.exec(text)?.[1] ?? '')
  const list = /"steps"\s*:\s*\[/.exec(text)
  const steps = list ? objectsFrom(text, list.index + list[0].length) : []
  if (typeof intro !== 'string') return steps.length > 0 ? { steps } : undefined
  return { intro, steps }
}

/** Returns the complete objects of a list. `start` is the position after its opening bracket. */
function objectsFrom(text: string, start: number): unknown[] {
  const objects: unknown[] = []
  let depth = 0
  let begin = start
  for (let at = start; at < text.length; at++) {
    const character = text[at]
    if (character === '"') {
      for (at++; at < text.length && text[at] !== '"'; at++) if (text[at] === '\\') at++
    } else if (character === '{') {
      if (depth++ === 0) begin = at
    } else if (character === '}' && depth > 0) {
      if (--depth > 0) continue
      const object = jsonIn(text.slice(begin, at + 1))
      if (object !== undefined) objects.push(object)
    } else if (character === ']' && depth === 0) {
      break
    }
  }
  return objects
}
