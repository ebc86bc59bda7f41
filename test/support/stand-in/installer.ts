import { setTimeout as wait } from 'node:timers/promises'
import type { Installer, InstallerEvents } from '../../../desktop/shell/shell.ts'
import type { Wire } from './wire.ts'

/** A mock installer that downloads updates like the real one, but installs nothing. */
export function createInstaller({ say }: Wire, quit: () => void): Installer {
  const listeners = new Set<InstallerEvents>()
  let feed = ''

  async function fetchUpdate(): Promise<void> {
    try {
      const { currentRelease, releases } = (await (await take(feed)).json()) as {
        currentRelease?: string
        releases?: { version: string; updateTo: { url: string } }[]
      }
      const release = releases?.find(({ version }) => version === currentRelease)
      if (!release) {
        for (const on of [...listeners]) on.none?.()
        return
      }
      await (await take(release.updateTo.url)).arrayBuffer()
      say('installer', { step: 'downloaded' })
      for (const on of [...listeners]) on.downloaded?.()
    } catch (error) {
      for (const on of [...listeners]) on.error?.((error as Error).message)
    }
  }

  return {
    feed(url) {
      feed = url
      say('installer', { step: 'feed', url })
    },
    check() {
      say('installer', { step: 'check' })
      void fetchUpdate()
    },
    restart() {
      say('installer', { step: 'restart' })
      for (const on of [...listeners]) on.quitting?.()
      void wait(0).then(quit)
    },
    on(events) {
      listeners.add(events)
      return () => void listeners.delete(events)
    },
  }
}

async function take(url: string): Promise<Response> {
  const answer = await fetch(url)
  if (!answer.ok) throw new Error(`HTTP ${answer.status} for ${url}`)
  return answer
}
