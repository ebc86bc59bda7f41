import { oncePer } from '../../../common/once.ts'
import { sameItems } from '../../../common/same-items.ts'
import { IN_LIBRARIES } from './methods-meant.ts'
import type { GoIndex } from './packages.ts'

/** With more words, most texts are affected. */
const MOST_WORDS = 100

/**
 * Returns the words with which a text may refer to the differences between two indexes; undefined if any text may be
 * affected.
 */
export const changedWords = (before: GoIndex, now: GoIndex): readonly string[] | undefined => wordsSince(before)(now)

const wordsSince = oncePer((before: GoIndex) => oncePer((now: GoIndex) => findWords(before, now)))

function findWords(before: GoIndex, now: GoIndex): readonly string[] | undefined {
  if (!sameItems(before.modules.map(asText), now.modules.map(asText))) return undefined
  const names = new Set<string>()
  for (const file of new Set([...before.declared.keys(), ...now.declared.keys()]))
    for (const declared of differences(before.declared.get(file), now.declared.get(file))) names.add(nameIn(declared))
  // The methods of a program can't be called from other packages.
  if (names.has('main')) return undefined
  addInterfaces(names, [before, now])
  // `NewOrder()` returns an `Order`.
  const words = [...names].flatMap((name) => [name, `New${name}`])
  // An import leads to the first file of its package.
  for (const folder of new Set([...before.pkgs.keys(), ...now.pkgs.keys()]))
    if (before.pkgs.get(folder)?.files[0] !== now.pkgs.get(folder)?.files[0]) words.push(wordFor(folder, now))
  return words.length > MOST_WORDS ? undefined : words
}

const asText = ({ dir, path, requires }: GoIndex['modules'][number]) => [dir, path, ...requires].join('\0')

/** Returns the name for `Order`, `Service.Place` or `Store{Get`; for the last one, that of the interface. */
const nameIn = (declared: string) => declared.replace(/^\w+\.|\{.*/g, '')

/** Returns the items that only one list has, or all if others are in another order. */
function differences(before: readonly string[] = [], now: readonly string[] = []): readonly string[] {
  if (sameItems(before, now)) return []
  const [old, current] = [new Set(before), new Set(now)]
  const isInOrder = sameItems(
    before.filter((name) => current.has(name)),
    now.filter((name) => old.has(name)),
  )
  return isInOrder
    ? [...before.filter((name) => !current.has(name)), ...now.filter((name) => !old.has(name))]
    : [...before, ...now]
}

/** Adds the interfaces that require one of the methods, because other types may implement them now. */
function addInterfaces(names: Set<string>, indexes: readonly GoIndex[]): void {
  const required = indexes.flatMap(({ declared }) =>
    [...declared.values()].flatMap((all) => all.filter((name) => name.includes('{'))),
  )
  const inLibraries = Object.entries(IN_LIBRARIES).flatMap(([type, methods]) =>
    methods.map((method) => `${type}{${method}`),
  )
  const pairs = [...required, ...inLibraries].map((each) => each.split('{').map((name) => name.replace(/^.*[.*]/, '')))
  for (let size = -1; size < names.size; ) {
    size = names.size
    for (const [type = '', member = ''] of pairs) if (names.has(member)) names.add(type)
  }
}

/** Returns a word that each text with an import of the folder contains. */
function wordFor(folder: string, { modules }: GoIndex): string {
  const path = modules.find(({ dir }) => dir === folder)?.path ?? folder
  return path.match(/\w+/g)?.at(-1) ?? ''
}
