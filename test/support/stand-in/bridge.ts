import { BRIDGE } from '../../../common/records/desktop.ts'
import type { Shell } from '../../../desktop/shell/shell.ts'

export interface Bridge extends Pick<Shell, 'answer' | 'onMessage'> {
  /** Calls a member of the bridge through its channel, as a frame with this URL would. */
  call(from: string, member: string, argument: unknown): unknown
}

/** Connects the page with the channels of the app. */
export function createBridge(): Bridge {
  const channels = new Map<string, (from: string, argument: unknown) => unknown>()
  return {
    answer: (channel, run) => void channels.set(channel, run),
    onMessage: (channel, run) => void channels.set(channel, run),
    async call(from, member, argument) {
      // Only the page's side of the real bridge knows the path of a dropped file.
      if (member === 'droppedPath') return ''
      if (!Object.hasOwn(BRIDGE, member)) throw new Error(`The bridge has no ${member}.`)
      const { channel, kind } = BRIDGE[member as keyof typeof BRIDGE]
      if (kind === 'subscription') return null
      const run = channels.get(channel)
      if (!run) throw new Error(`Nobody listens on ${channel}.`)
      const value = await run(from, argument)
      return kind === 'request' ? value : null
    },
  }
}
