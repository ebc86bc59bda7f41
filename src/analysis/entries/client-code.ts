import { keeping, once, oncePer } from '../../../common/once.ts'
import { quoted } from '../../packs/contract.ts'
import { bareCode } from '../calls/bare-code.ts'
import { withoutImports } from '../calls/import-lines.ts'
import { functionsAt, type Run } from '../reading/run.ts'
import { type Body, bodiesOf } from '../text/bodies.ts'

export const TEMPLATE = /\.(?:vue|svelte)$/
const SCRIPT = /(?<=<script\b[^>]*>)[\s\S]*?(?=<\/script>)/g

/** A file of the client. */
export interface ClientCode {
  /** The lines as written. */
  source: readonly string[]
  /** Without imports, comments and the contents of strings. */
  bare: string
  /** The lines of `bare`. */
  lines: readonly string[]
  bodies: readonly Body[]
}

/** A reading that returns a text without imports, comments and the contents of strings. */
function bareClientCode(text: string, path: string): string {
  const code = withoutImports(text.split('\n')).join('\n')
  // Templates have code in the attributes.
  return TEMPLATE.test(path) ? code.replace(SCRIPT, (script) => bareCode(path, script)) : bareCode(path, code)
}

export function readClientCode(run: Run, path: string): ClientCode {
  const bare = run.known(path, bareClientCode)
  // Lazy, because most files only need to be searched for names.
  const source = once(() => run.textOf(path).split('\n'))
  const [lines, bodies] = [once(() => bare.split('\n')), once(() => bodiesOf(source(), functionsAt(run, path)))]
  return {
    bare,
    get source() {
      return source()
    },
    get lines() {
      return lines()
    },
    get bodies() {
      return bodies()
    },
  }
}

// Many classes have members with these names.
const COMMON = /^(?:api|client|data|http|instance|requests?|service|store|value)$/

// `const orders = new OrderApi()`, `const { remove } = useOrders()`
const VARIABLE = /\b(?:const|let|var)\s+([\w$]+|[{[][^{}[\]]*[}\]])\s*(?::[^=;]*)?=\s*(?:[^;=]*[^\w$.;=])?$/
// `orders: new OrderApi()`, `this.orders = new OrderApi()`, `private orders: OrderApi`
const MEMBER = /([\w$]+)[?!]?\s*[:=]\s*(?:new\s+|[\w$.]+\(\s*)?$/
const LONGEST_START = 300

/** By owner: the names that a file gives to it, or to its result. */
export const holders = oncePer(({ bare }: { bare: string }) =>
  keeping((owner) => {
    const [variables, members] = [new Set<string>(), new Set<string>()]
    const uses = bare.includes(owner) ? bare.matchAll(new RegExp(`(?<![\\w$])${quoted(owner)}(?![\\w$])`, 'g')) : []
    for (const { index } of uses) {
      const before = bare.slice(Math.max(0, index - LONGEST_START), index)
      const [, declared] = VARIABLE.exec(before) ?? []
      for (const name of declared?.match(/[\w$]+/g) ?? []) variables.add(name)
      const [, name] = declared ? [] : (MEMBER.exec(before) ?? [])
      if (!name) continue
      variables.add(name)
      // A class after a colon is the type of a parameter.
      const isParameter = /^[A-Z]/.test(owner) && /^\s*[,)]/.test(bare.slice(index + owner.length))
      if (!COMMON.test(name) && !isParameter) members.add(name)
    }
    return { variables, members }
  }),
)

const OWNER =
  /\bclass\s+([\w$]+)|(?:const|let|var)\s+([\w$]+)\s*(?::[^=\n]*)?=\s*(?:[\w$.]+(?:<[^()\n]*>)?\([^()]*)?\{\s*$/

// `const removal = useMutation(…)`, `const [remove] = useMutation(…)`, `const { mutate: remove } = useMutation(…)`
const MUTATION =
  /^\s+const\s+(?:\[\s*)?(?:\{.*\bmutate(?:Async)?\s*:\s*)?([\w$]+)[^=]*=\s*(?:[\w$]+\.)*use\w*Mutation\b/

/** Returns the variables that send a request only when they are used, unlike the other calls in a hook. */
export const mutationsIn = oncePer(({ lines }: { lines: readonly string[] }) =>
  bodiesOf(
    lines,
    lines.flatMap((text, at) => {
      const name = MUTATION.exec(text)?.[1]
      return name ? [{ name, line: at + 1 }] : []
    }),
  ),
)

/** Returns the classes and objects of a file. */
export const ownersIn = oncePer(({ lines }: { lines: readonly string[] }) =>
  bodiesOf(
    lines,
    lines.flatMap((text, at) => {
      const [, type, object] = OWNER.exec(text) ?? []
      const name = type ?? object
      return name ? { name, line: at + 1 } : []
    }),
  ),
)
