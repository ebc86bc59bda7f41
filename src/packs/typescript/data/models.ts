import { type InstanceRule, lineAt, quoted } from '../../contract.ts'
import { sqlVerb } from '../../shared/sql.ts'

/** Where models are looked for that are declared in code. */
export const isModelFile = (path: string): boolean => /\.[jt]s$/.test(path) && /entit|model/i.test(path)

/** The model that a variable such as `orderRepository` or `OrderModel` stands for. */
export const modelOf = (receiver: string): string => receiver.replace(/(?<=.)(?:Model|Collection|Repository|Repo)$/, '')

const VARIABLE = String.raw`\b(?<name>[a-z_$][\w$]*)`
const GETS = String.raw`${VARIABLE}\s*(?::[^=]*)?=\s*(?:await\s+)?`
// `Order`, `models.Order`, `this.orderModel`
const MODEL = String.raw`(?:\w+\.)*(?<model>\w+?)(?:Model)?`

/** Rows that store themselves, as those of Mongoose, Sequelize and TypeORM do: `await order.save()`. */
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
 * A call of a method on a model, which is the second group: few lines call one of these, and only they are asked for its owner.
 */
export const callOn = (model: string, methods: string): RegExp =>
  new RegExp(String.raw`\.(${methods})\s*\((?<=\b(${model})\.\w+\s*\()`)

/** The target and the verb of such a call. */
export const targetOfCall = (match: RegExpExecArray): string => `table:${modelOf(match[2] ?? '')}`
export const verbOfCall = (match: RegExpExecArray): string => sqlVerb(match[1] ?? '')

/** The calls that define tables, each with the text from the end of the match to the bracket that closes it. */
export function definitions(text: string, pattern: RegExp): { match: RegExpExecArray; line: number; body: string }[] {
  const calls = [...text.matchAll(pattern)]
  return calls.map((match, index) => ({
    match,
    line: lineAt(text, match.index),
    // No definition stands inside another, so one that is never closed ends before the next.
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
