import { keeping } from '../../../common/once.ts'
import { textHash } from '../../base/text-hash.ts'
import { quoted } from '../../packs/contract.ts'
import { lineCounter } from '../../packs/shared/line-counter.ts'
import { parenthesesAt } from '../../packs/shared/parentheses.ts'
import { namesOf } from '../calls/names.ts'
import { roleOf } from '../reading/roles.ts'
import { functionsAt, type Run } from '../reading/run.ts'
import { mayHold } from '../reading/search.ts'
import { wordsAmong } from '../reading/words.ts'
import type { Body } from '../text/bodies.ts'
import { isScript, READER_GLOBS } from '../text/source-files.ts'
import { holders, mutationsIn, ownersIn, readClientCode, TEMPLATE } from './client-code.ts'

export const SCREEN_GLOBS = [...READER_GLOBS, '*.vue', '*.svelte']

/** A function of the client's code. `owner` is the class, object or function that it belongs to. */
export interface ClientFunction {
  file: string
  name: string
  owner?: string
}

interface ClientCall {
  path: string
  line: number
  fn: ClientFunction
  /** The HTTP method among the arguments: `send(path, 'DELETE')`. */
  method?: string
}

interface Mention {
  line: number
  owners: readonly string[]
  isCalled: boolean
}

interface PlainFunction extends ClientFunction {
  /** Whether no other file declares a function of this name. */
  isOnly: boolean
}

interface OwnedFunction extends Required<ClientFunction> {
  /** The names under which classes and objects of any file have the owner. */
  members: readonly string[]
}

type Sought = PlainFunction | OwnedFunction

export interface ClientCalls {
  /** Returns the functions by which other code reaches a line. */
  functionsAround(path: string, line: number): Omit<ClientFunction, 'file'>[]
  callsOf(functions: readonly ClientFunction[]): ClientCall[]
}

const MOST_FILES = 300
const SHORTEST_NAME = 4
// The functions in a store run when they are called, not whenever a screen uses the store.
const STORE = /\b(?:defineStore|createStore|create)\b/

/** Finds calls by name, because clients pass their functions on in objects, classes, hooks and stores. */
export function clientCalls(run: Run): ClientCalls {
  const names = namesOf(run)
  const codeAt = keeping((path) => readClientCode(run, path))

  function functionsAround(path: string, line: number) {
    const code = codeAt(path)
    const { lines, bodies } = code
    const [outer, ...others] = bodies.filter((body) => body.line <= line && line < body.end)
    if (!outer || sendsAnything(code.source.slice(outer.line - 1, outer.end - 1))) return []
    const owner = ownersIn(code).findLast((each) => each.line < outer.line && outer.line < each.end)
    const whole = { name: outer.name, ...(owner && { owner: owner.name }) }
    const mutations = mutationsIn(code).filter((each) => outer.line < each.line && each.line < outer.end)
    const inner = mutations.find((each) => each.line <= line && line < each.end) ?? others.at(-1)
    if (!inner) return [whole]
    // `useOrders` may return its function `remove`, alone or in an object, or call it.
    const rest = [...lines.slice(outer.line, inner.line - 1), ...lines.slice(inner.end - 1, outer.end - 1)].join('\n')
    const call = String.raw`(?:(?:\.mutate(?:Async)?)?\()?`
    const uses = rest.match(new RegExp(`(?<![\\w$])${quoted(inner.name)}(?![\\w$])${call}`, 'g')) ?? []
    const isCalled = uses.some((use) => use.endsWith('(')) && !STORE.test(lines[outer.line - 1] ?? '')
    const isGiven = uses.length === 0 || uses.some((use) => !use.endsWith('('))
    // `useMutation({ mutationFn: remove })`
    const through = mutations.filter((each) => each !== inner && bodyOf(lines, each).includes(inner.name))
    const given = isGiven ? [inner, ...through] : []
    return [...given.map(({ name }) => ({ name, owner: outer.name })), ...(isCalled ? [whole] : [])]
  }

  function callsOf(functions: readonly ClientFunction[]): ClientCall[] {
    const owners = [...new Set(functions.flatMap(({ owner }) => owner ?? []))]
    const members = new Map(owners.map((owner) => [owner, new Set<string>()]))
    for (const path of filesWith(owners))
      for (const [owner, names] of membersIn(path, owners)) for (const name of names) members.get(owner)!.add(name)
    const plain = functions.flatMap(({ owner, name }) => (owner ? [] : name))
    const found = filesWith([...plain, ...owners, ...[...members.values()].flatMap((each) => [...each])])
    // Searches leave out generated files.
    const files = [...new Set([...found, ...functions.map(({ file }) => file)])]
    // Other files can't call the methods of a Vue component.
    const modules = files.filter((path) => !TEMPLATE.test(path))
    const declaring = new Map<string, number>()
    for (const path of modules)
      for (const name of new Set(functionsAt(run, path).map((fn) => fn.name)))
        declaring.set(name, (declaring.get(name) ?? 0) + 1)
    const wanted = wordsAmong(run, 'functions of the client', new Set(functions.map(({ name }) => name)))
    const sought = functions.map((fn): Sought => {
      const { file, name, owner } = fn
      return owner
        ? { file, name, owner, members: [...members.get(owner)!] }
        : { file, name, isOnly: declaring.get(name) === 1 }
    })
    // Cached for each file, so that an edit only costs time for its own.
    const keys = sought.map((fn) => JSON.stringify(fn))
    const callsByFile = files.map((path) => {
      const names = new Set(wanted(path))
      const here = [...sought.keys()].filter((nth) => names.has(sought[nth]!.name))
      const key = textHash(here.map((nth) => keys[nth]).join())
      const calls =
        here.length > 0
          ? run.findings.keep(`client calls in ${path} ${key}`, () => here.map((nth) => callsIn(path, sought[nth]!)))
          : []
      return new Map(here.map((nth, at) => [nth, calls[at]!]))
    })
    return functions.flatMap((fn, nth) =>
      files.flatMap((path, at) => (callsByFile[at]!.get(nth) ?? []).map((call) => ({ ...call, path, fn }))),
    )
  }

  /** Returns the calls of a function in a file. */
  function callsIn(path: string, fn: Sought): Pick<ClientCall, 'line' | 'method'>[] {
    const isMeant = 'members' in fn ? ownedCall(fn) : plainCall(fn)
    return mentions(path, fn.name).flatMap((mention) => {
      if (!isMeant(path, mention)) return []
      const method = mention.isCalled && methodGiven(codeAt(path).source, mention.line, fn.name)
      return { line: mention.line, ...(method && { method }) }
    })
  }

  const search = run.findings.source('files of the client', (words) => {
    const found = mayHold(run, { patterns: words.split(' '), as: 'words', globs: SCREEN_GLOBS })
    const scripts = found.filter(isScript)
    const layers = scripts.map((path) => ({ path, layer: roleOf(path, run.config, '') }))
    const placed = (isUi: boolean) => layers.filter(({ layer }) => layer !== 'test' && (layer === 'ui') === isUi)
    const files = [...placed(true), ...placed(false)].slice(0, MOST_FILES)
    return files.map(({ path }) => path).join('\0')
  })
  const filesWith = (words: readonly string[]): string[] => {
    const patterns = [...new Set(words)].filter((word) => word.length >= SHORTEST_NAME)
    return patterns.length > 0 ? search(patterns.join(' ')).split('\0').filter(Boolean) : []
  }

  /** Finds a name in the code of a file, with the names before it: `this` and `api` for `this.api.getOrders`. */
  function mentions(path: string, name: string): Mention[] {
    const { bare } = codeAt(path)
    const declared = new Set(functionsAt(run, path).flatMap((fn) => (fn.name === name ? fn.line : [])))
    const lineOf = lineCounter(bare)
    return positionsOf(name, bare).flatMap((at) => {
      const line = lineOf(at)
      if (declared.has(line)) return []
      const chain = CHAIN.exec(bare.slice(Math.max(0, at - LONGEST_CHAIN), at))?.[0] ?? ''
      const owners = chain.replace(/\([^()]*\)/g, '').match(/[\w$]+/g) ?? []
      return { line, owners, isCalled: '(<'.includes(bare[at + name.length] ?? ' ') }
    })
  }

  const plainCall =
    ({ file, name, isOnly }: PlainFunction) =>
    (path: string, { owners, line, isCalled }: Mention): boolean => {
      if (path === file) return owners.length === 0
      names.see(path)
      const meant = names.meant(path, [...owners, name], line)
      if (meant) return meant.file === file && meant.fn === name
      const isOwn = owners.every((owner) => owner === 'this') && functionsAt(run, path).some((fn) => fn.name === name)
      // `user.setPassword` may be a value.
      return !isOwn && (isCalled || owners.length === 0) && isOnly
    }

  const holdersIn = (path: string, owner: string) => holders(codeAt(path))(owner)

  const membersIn = (path: string, owners: readonly string[]) =>
    run.findings.keep(`members in ${path} ${textHash(owners.join())}`, () =>
      owners.flatMap((owner): [string, ReadonlySet<string>][] => {
        const { members } = holdersIn(path, owner)
        return members.size > 0 ? [[owner, members]] : []
      }),
    )

  const ownedCall =
    ({ file, name, owner, members }: OwnedFunction) =>
    (path: string, { owners }: Mention): boolean => {
      const { variables } = holdersIn(path, owner)
      const last = owners.at(-1)
      if (last === undefined) return variables.has(name)
      if (last === 'this' || last === owner) return last === owner || path === file
      return owners.some((each) => variables.has(each)) || members.includes(last)
    }

  return { functionsAround, callsOf }
}

const METHOD = /(?<=[(,]\s*)(['"`])(GET|POST|PUT|PATCH|DELETE)\1(?=\s*[,)])/
const MOST_CALL_LINES = 8

function methodGiven(lines: readonly string[], line: number, name: string): string | undefined {
  const text = lines.slice(line - 1, line - 1 + MOST_CALL_LINES).join('\n')
  return METHOD.exec(parenthesesAt(text, text.indexOf(`${name}(`) + name.length)?.all ?? '')?.[2]
}

// `fetch(url, options)`, "axios(`${BASE}${path}`)"
const SENDS =
  /\b(?:fetch|axios|request)\w*(?:\.\w+)?(?:<[^()\n]*>)?\(\s*(?:([\w$]+)\s*[,)]|`(?:\$\{[^{}`]*\}|\/)*\$\{([\w$]+)\}`)/
const MOST_PARAMETER_LINES = 8

/**
 * Whether a function requests any address that it gets. Another request in it, for example to renew a token, isn't the
 * purpose of its callers.
 */
function sendsAnything(lines: readonly string[]): boolean {
  const [, plain, last = plain] = SENDS.exec(lines.join('\n')) ?? []
  return (
    !!last && new RegExp(`[(,]\\s*${quoted(last)}\\s*[?:,)=]`).test(lines.slice(0, MOST_PARAMETER_LINES).join('\n'))
  )
}

// `<login-form>` doesn't call `login`, and `login: …` declares it.
const CONTINUES = /[\w$]|-\w|\s*[:=](?!=)/y
const LEADS = /[\w$]$|\w-$/

/** Returns where a text uses a name. This is faster than a regular expression with the name. */
function positionsOf(name: string, text: string): number[] {
  const found: number[] = []
  for (let at = text.indexOf(name); at !== -1; at = text.indexOf(name, at + name.length)) {
    CONTINUES.lastIndex = at + name.length
    if (!CONTINUES.test(text) && !LEADS.test(text.slice(Math.max(0, at - 2), at))) found.push(at)
  }
  return found
}

const bodyOf = (lines: readonly string[], { line, end }: Body): string => lines.slice(line - 1, end - 1).join('\n')

const CHAIN = /(?:[\w$]+(?:\([^()]*\))?\s*[?!]?\.\s*)+$/
const LONGEST_CHAIN = 200
