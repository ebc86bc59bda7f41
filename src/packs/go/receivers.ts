import { oncePer } from '../../../common/once.ts'
import { folderOf, type Method } from './packages.ts'

const wordsOf = (name: string): string[] =>
  name.match(/[A-Z]*[a-z\d]+|[A-Z]+/g)?.map((word) => word.toLowerCase()) ?? []

/** Returns the words for which a variable with the method's type may be named. */
const namesFor = oncePer((method: Method): readonly string[] => [
  method.type.toLowerCase(),
  ...wordsOf(method.type),
  folderName(method),
])

/** Whether a variable is named after both the package and the type of a method: `orderHandler` for `order.Handler`. */
export const isFullName = (variable: string, { file, type }: Method): boolean =>
  variable.toLowerCase() === `${folderOf(file).split('/').at(-1)}${type}`.toLowerCase()

/** Whether a variable is named after the method's type or package: `orders`, `svc` or `orderSvc` for `OrderService`. */
export function isNamedAfter(variable: string, method: Method): boolean {
  const names = namesFor(method)
  const isAnyOf = (part: string) => {
    const word = part.replace(/s$/, '')
    return (
      word.length >= SHORTEST_NAME &&
      names.some(
        (name) =>
          name.includes(word) ||
          (name.length >= SHORTEST_LIKENESS && word.includes(name)) ||
          isAbbreviation(word, name),
      )
    )
  }
  const words = wordsOf(variable)
  return words.length > 0 && words.every(isAnyOf)
}

/** Whether a word contains the letters in their order, and starts with the first one. */
function isAbbreviation(letters: string, word: string): boolean {
  let found = 0
  for (const letter of word) if (letter === letters[found]) found++
  return word[0] === letters[0] && found === letters.length
}

const SHORTEST_LIKENESS = 3
const SHORTEST_NAME = 2

const folderName = ({ file }: Method): string => folderOf(file).split('/').at(-1)?.toLowerCase() ?? ''

/** Prefers types that are named like the receiver, as in `repos.Orders.Create()`, or else those in such a package. */
export function calledLike(receiver: string, methods: readonly Method[]): readonly Method[] {
  if (methods.length < 2) return methods
  const words = wordsOf(receiver).filter((word) => word.length >= SHORTEST_LIKENESS)
  const like = (parts: readonly string[]) =>
    parts.length > 0 ? methods.filter(({ type }) => parts.every((part) => type.toLowerCase().includes(part))) : []
  const choices = [like(words), like(words.map((word) => word.replace(/(?:ies|s)$/, '')))]
  const inPackage = methods.filter((method) => folderName(method) === receiver.toLowerCase())
  return closest(receiver, [...choices, inPackage].find((alike) => alike.length > 0) ?? methods)
}

/** Of the types that start with the receiver's name, returns only the shortest: `OrderStore`, not `OrderItemStore`. */
function closest(receiver: string, methods: readonly Method[]): readonly Method[] {
  const start = receiver.toLowerCase().replace(/s$/, '')
  const own = methods.filter(({ type }) => type.toLowerCase().startsWith(start))
  const fewest = Math.min(...own.map(({ type }) => wordsOf(type).length))
  return own.length > 0 ? own.filter(({ type }) => wordsOf(type).length === fewest) : methods
}
