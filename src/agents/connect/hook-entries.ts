import type { AgentKind } from '../../../common/records/agents.ts'
import { AGENTS } from '../kinds/agents.ts'
import type { Settings } from './agent-settings.ts'

/** The hooks in an agent's settings file, by event. */
export type HookEntries = Record<string, object[]>

/** Returns our entries for an agent. `self` is the command that runs Quillo. */
export function hookEntries(kind: AgentKind, self: string): HookEntries {
  const { events, entry } = AGENTS[kind].hooks
  return Object.fromEntries(
    Object.entries(events).map(([name, event]) => [name, [entry(`${self} hook ${kind}`, event)]]),
  )
}

/** Adds our entries to the settings and replaces earlier ones. Adds the members of `extra` only if they are missing. */
export function withHooks(settings: Settings, entries: HookEntries, extra: Settings = {}): Settings {
  const hooks = { ...(settings.hooks as Settings | undefined) }
  for (const [event, ours] of Object.entries(entries)) hooks[event] = withOurs(hooks[event], ours)
  return { ...extra, ...settings, hooks }
}

/** Removes our entries from the settings, and events that have no others. */
export function withoutHooks(settings: Settings): Settings {
  const { hooks, ...others } = settings
  if (!hooks) return settings
  const left = Object.entries(hooks)
    .map(([event, entries]) => [event, withoutOurs(entries)] as const)
    .filter(([, entries]) => entries.length > 0)
  return left.length > 0 ? { ...settings, hooks: Object.fromEntries(left) } : others
}

/** Keeps the position of all entries, because Codex trusts hooks by their position. */
function withOurs(entries: unknown, ours: readonly object[]): unknown[] {
  const known = [entries ?? []].flat()
  const after = known.findIndex(runsQuillo) + 1 || known.length
  return [...withoutOurs(known.slice(0, after)), ...ours, ...withoutOurs(known.slice(after))]
}

/** Keeps other handlers, even in a group with ours. */
function withoutOurs(entries: unknown): unknown[] {
  return [entries ?? []].flat().flatMap((entry) => {
    if (!runsQuillo(entry)) return [entry]
    const { hooks } = entry as { hooks?: unknown }
    const others = Array.isArray(hooks) ? hooks.filter((handler) => !runsQuillo(handler)) : []
    return others.length > 0 ? [{ ...(entry as object), hooks: others }] : []
  })
}

/** All our commands contain the name of the program file. */
const runsQuillo = (entry: unknown) => JSON.stringify(entry).includes('quillmap')
