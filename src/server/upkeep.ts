import { browserConnected } from '../agents/connect/connect-browser.ts'
import { installCli } from '../agents/connect/launcher.ts'
import { stopLegacyBrowser } from '../browser/program/profile-processes.ts'
import { createCommentPoll } from './comment-poll.ts'
import type { EngineContext } from './context.ts'
import { prune } from './prune.ts'
import { safely } from './safely.ts'
import { keepStateFile } from './state-file.ts'

const DAY_MS = 24 * 60 * 60 * 1000

/**
 * Starts what the engine does by itself, time and again; gives what ends it. None of it keeps the process alive. The state
 * file is left alone for as long as `isListening` says that nobody can reach this engine.
 */
export function startUpkeep(context: EngineContext, isListening: () => boolean): () => void {
  const { ws, persist, importQuestions, importNarration, autoSend } = context
  const timers: NodeJS.Timeout[] = []
  const every = (ms: number, task: () => unknown) => void timers.push(setInterval(safely(task), ms).unref())
  const after = (ms: number, task: () => unknown) => void timers.push(setTimeout(safely(task), ms).unref())

  every(1000, createCommentPoll(context, context))
  every(5000, context.fitToLoad)
  void safely(stopLegacyBrowser)()
  if (persist) {
    writeLauncher()
    every(1000, autoSend)
    every(3000, importQuestions)
    every(3000, importNarration)
    every(15_000, () => isListening() && keepStateFile(context))
    if (Object.values(browserConnected()).includes(true)) void safely(context.provideBrowser)()
    after(30_000, context.tidyBrowser)
    every(5 * 60_000, context.tidyBrowser)
    after(60_000, () => importAllShown(context))
    after(120_000, () => prune(ws))
    every(DAY_MS, () => prune(ws))
  }
  return () => timers.forEach(clearTimeout)
}

function writeLauncher(): void {
  try {
    installCli()
  } catch (error) {
    console.error(`[quillmap] couldn't write the agents' command: ${(error as Error).message}`)
  }
}

/** What agents showed while no engine ran. */
function importAllShown({ ws, importShown }: EngineContext): void {
  for (const { id, path, agents } of ws.list()) for (const agent of agents) importShown(path, id, agent)
}
