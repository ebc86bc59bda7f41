import { quoted } from '../../contract.ts'
import { argumentOf, type Call } from '../calls.ts'

// `'get'`, `HTTPMethod.GET`
const METHOD = /(?<=['"])\w+(?=['"])|(?<=\bHTTPMethod\.)[A-Z]+/g

const namesIn = (list: string) =>
  list
    .replace(/#.*/g, '')
    .match(METHOD)
    ?.map((name) => name.toUpperCase())

/** Returns the HTTP methods that a call allows: `["ALL"]` if they are unknown, and undefined if it lists none. */
export function methodsOf(text: string, call: Call): string[] | undefined {
  // Bottle: `method='POST'`
  const given = argumentOf(call, 'methods?')
  if (given === undefined) return undefined
  const list = /^\w+$/.test(given) ? assignedTo(text, given) : given
  return namesIn(list) ?? ['ALL']
}

/** Returns the list that is assigned to a name: `METHODS = ['GET', 'POST']`. */
const assignedTo = (text: string, name: string): string =>
  new RegExp(`^[ \\t]*${quoted(name)}\\s*(?::[^=\\n]*)?=\\s*([[({][^\\])}]*)`, 'm').exec(text)?.[1] ?? ''
