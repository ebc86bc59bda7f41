import { type InstanceRule, lineAt, quoted } from '../../contract.ts'
import { sqlVerb } from '../../shared/sql.ts'

export const isModelFile = (path: string): boolean => /\.[jt]s$/.test(path) && /entit|model/i.test(path)

/** Returns `Order` for `OrderModel` and `OrderRepository`. */
export const modelOf = (receiver: string): string => receiver.replace(/(?<=.)(?:Model|Collection|Repository|Repo)$/, '')

const VARIABLE = String.raw`\b(?<name>[a-z_$][\w$]*)`
const GETS = String.raw`${VARIABLE}\s*(?::[^=]*)?=\s*(?:await\s+)?`
// `Order`, `models.Order`, `this.orderModel`
const MODEL = String.raw`(?:\w+\.)*(?<model>\w+?)(?:Model)?`

/** For rows that save themselves, as in Mongoose, Sequelize and TypeORM: `await order.save()`. */
export const ownRows: InstanceRule = {
  loads: [
    new RegExp(String.raw`${GETS}${MODEL}\.find\w*\(`),
    // `order: Order`, `order: HydratedDocument<Order>`
    new RegExp(String.raw`${VARIABLE}\s*:\s*(?:\w+<)?(?<model>[A-Z]\w*?)(?:Document)?\s*(?=[,)=>|]|$)`),
  ],
  makes: [new RegExp(String.raw`${GETS}new\s+${MODEL}\(`), new RegExp(String.raw`${GETS}${MODEL}\.build\(`)],
  saves: (name) => new RegExp(String.raw`\b${quoted(name)}\.(?:save|update)\(`),
  removes: (name) => new RegExp(String.raw`\b${quoted(name)}\.(?:destroy|deleteOne|remove)\(`),
  byThemselves: true,
  sign: /\.(?:save|update|destroy|deleteOne|remove)\((?<=(?<![\w$.])[\w$]+\.\w+\()/,
}

/**
 * The model is the second group. The pattern finds the method first and then looks back, because few lines call one.
 */
export const callOn = (model: string, methods: string): RegExp =>
  new RegExp(String.raw`\.(${methods})\s*\((?<=\b(${model})\.\w+\s*\()`)

/** For a match of `callOn`. */
export const targetOfCall = (match: RegExpExecArray): string => `table:${modelOf(match[2] ?? '')}`
export const verbOfCall = (match: RegExpExecArray): string => sqlVerb(match[1] ?? '')

/** `body` is the text up to the closing bracket. */
export function definitions(text: string, pattern: RegExp): { match: RegExpExecArray; line: number; body: string }[] {
  const calls = [...text.matchAll(pattern)]
  return calls.map((match, index) => ({
    match,
    line: lineAt(text, match.index),
    // Definitions aren't nested, so one that is never closed ends before the next.
    body: enclosed(text.slice(match.index + match[0].length, calls[index + 1]?.index)),
  }))
}

function enclosed(text: string): string {
  let depth = 1
  for (const { 0: bracket, index } of text.matchAll(/[()[\]{}]/g)) {
    depth += '([{'.includes(bracket) ? 1 : -1
    if (depth === 0) return text.slice(0, index)
  }
  return text
}
