import { addTo } from '../../../../common/group-by.ts'

/** A path on the router with this name in `fn`. */
export interface Path {
  name: string
  fn?: string
  prefix: string
  /** The function gets the router as an argument. */
  given?: true
  /** The function doesn't define the router. */
  free?: true
}

interface Binding {
  name: string
  path: Path
  from: number
  to: number
  depth: number
}

/** Tracks which router a name refers to on each line. */
export class Scopes {
  /** By name, in the order of their lines. */
  readonly #all = new Map<string, Binding[]>()
  readonly #open: Binding[] = []

  /** `from` is the index of a line, `depth` the number of open braces around it. */
  bind(name: string, path: Path, from: number, depth: number): void {
    const binding = { name, path, from, to: Number.POSITIVE_INFINITY, depth }
    addTo(this.#all, name, binding)
    this.#open.push(binding)
  }

  close(depth: number, line: number): void {
    while (depth < (this.#open.at(-1)?.depth ?? Number.NEGATIVE_INFINITY)) this.#open.pop()!.to = line
  }

  find(name: string, line: number): Path | undefined {
    const all = this.#all.get(name) ?? []
    let [before, after] = [0, all.length]
    while (before < after) {
      const middle = (before + after) >> 1
      if (all[middle]!.from <= line) before = middle + 1
      else after = middle
    }
    while (before > 0 && all[before - 1]!.to < line) before--
    return all[before - 1]?.path
  }
}
