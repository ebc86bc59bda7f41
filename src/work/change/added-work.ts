import { home } from '../../base/state/home.ts'
import { changeJson, readJson } from '../../base/state/json-file.ts'

const file = () => home('added-work.json')

/** Returns the ids of older changes that the user has chosen to analyze. */
export function loadAdded(): Set<string> {
  return new Set(Object.keys(readJson(file(), {})))
}

export function saveAdded(ids: readonly string[], on: boolean): void {
  const change = (added: Record<string, number>) => {
    for (const id of ids) {
      if (on) added[id] ??= Date.now()
      else delete added[id]
    }
    return added
  }
  changeJson<Record<string, number>>(file(), {}, change, { indent: 2 })
}
