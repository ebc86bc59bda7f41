import type { AgentKind } from '../../../common/records/agents.ts'
import { AGENTS } from '../kinds/agents.ts'
import type { Settings } from './agent-settings.ts'

/** What an agent's settings file lists for its events, by event. */
export type HookEntries = Record<string, object[]>

/** Our entries for an agent; `self` is the command that runs our program. */
export function hookEntries(kind: AgentKind, self: string): HookEntries {
  const { events, entry } = AGENTS[kind].hooks
  return Object.fromEntries(
    Object.entries(events).map(([name, event]) => [name, [entry(`${self} hook ${kind}`, event)]]),
  )
}

/** The settings with these entries in place of any earlier ones of ours; `extra` members come first where they are missing. */
export function withHooks(settings: Settings, entries: HookEntries, extra: Settings = {}): Settings {
  const hooks = { ...(settings.hooks as Settings | undefined) }
  for (const [event, ours] of Object.entries(entries)) hooks[event] = withOurs(hooks[event], ours)
  return { ...extra, ...settings, hooks }
}

/** The settings without any entry of ours, nor what is empty for lack of it. */
export function withoutHooks(settings: Settings): Settings {
  const { hooks, ...others } = settings
  if (!hooks) return settings
  const left = Object.entries(hooks)
    .map(([event, entries]) => [event, withoutOurs(entries)] as const)
    .filter(([, entries]) => entries.length > 0)
  return left.length > 0 ? { ...settings, hooks: Object.fromEntries(left) } : others
}

/** Ours go where they were: Codex trusts a hook at its place, and the person's own would lose theirs. */
function withOurs(entries: unknown, ours: readonly object[]): unknown[] {
  const known = [entries ?? []].flat()
  const after = known.findIndex(runsQuillo) + 1 || known.length
  return [...withoutOurs(known.slice(0, after)), ...ours, ...withoutOurs(known.slice(after))]
}

/** Other people's handlers stay, also where they share a group with ours. */
function withoutOurs(entries: unknown): unknown[] {
  return [entries ?? []].flat().flatMap((entry) => {
    if (!runsQuillo(entry)) return [entry]
    const { hooks } = entry as { hooks?: unknown }
    const others = Array.isArray(hooks) ? hooks.filter((handler) => !runsQuillo(handler)) : []
    return others.length > 0 ? [{ ...(entry as object), hooks: others }] : []
  })
}

/** The name of our program's file is in every command of ours. */
const runsQuillo = (entry: unknown) => JSON.stringify(entry).includes('quillmap')
