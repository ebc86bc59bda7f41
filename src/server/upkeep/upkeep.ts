import { browserConnected, leadToBrowser } from '../../agents/connect/connect-browser.ts'
import { repairHooks } from '../../agents/connect/connect-hooks.ts'
import { installCli } from '../../agents/connect/launcher.ts'
import type { AgentsBrowser } from '../../browser/agents-browser.ts'
import { BROWSER_PORT } from '../../browser/ports.ts'
import { stopLegacyBrowser } from '../../browser/program/profile-processes.ts'
import { noteChanges } from '../../comments/answer-changes.ts'
import type { EngineContext } from '../context/context.ts'
import { logErrors } from '../context/log-errors.ts'
import { createCommentPoll } from './comment-poll.ts'
import { keepEngineFile } from './engine-file.ts'
import { createCommentRescue } from './lost-comments.ts'
import { prune } from './prune.ts'

const MINUTE = 60
const DAY = 24 * 60 * MINUTE

/**
 * Starts the recurring background tasks and returns a function that stops them. They don't keep the process alive. The
 * engine file isn't restored while `isListening` returns false.
 */
export function startUpkeep(engine: EngineContext, isListening: () => boolean): () => void {
  const { tracker, persist, agents, texts, browser } = engine
  const tasks: { seconds: number; run: () => unknown }[] = []
  let beat = 0
  // A single timer for all tasks, since waking an idle machine costs more than the tasks themselves.
  const rhythm = setInterval(() => {
    beat++
    for (const { seconds, run } of tasks) if (beat % seconds === 0) run()
  }, 1000)
  const timers: NodeJS.Timeout[] = [rhythm.unref()]
  const every = (seconds: number, task: () => unknown) => void tasks.push({ seconds, run: logErrors(task) })
  const after = (seconds: number, task: () => unknown) =>
    void timers.push(setTimeout(logErrors(task), seconds * 1000).unref())

  every(1, createCommentPoll(engine, noteChanges))
  every(1, createCommentRescue(tracker.changes))
  every(5, browser.fitToLoad)
  const { riskIdleMs } = texts
  if (riskIdleMs !== undefined) every(Math.max(1, Math.floor(Math.min(15_000, riskIdleMs) / 1000)), texts.idleRisks)
  void logErrors(stopLegacyBrowser)()
  if (persist) {
    writeLauncher()
    void logErrors(updateHooks)()
    every(1, agents.autoSend)
    every(2, agents.checkAsking)
    every(3, agents.importQuestions)
    every(3, agents.importNarration)
    every(15, () => isListening() && keepEngineFile(engine))
    if (Object.values(browserConnected()).includes(true)) void logErrors(() => provideBrowser(browser))()
    else if (browser.wasBrowserOpen()) void logErrors(browser.startBrowser)()
    after(30, browser.tidyBrowser)
    every(5 * MINUTE, browser.tidyBrowser)
    after(MINUTE, () => importAllShown(engine))
    after(2 * MINUTE, () => prune(tracker))
    every(DAY, () => prune(tracker))
  }
  return () => timers.forEach(clearTimeout)
}

/**
 * Installs the browser for agents. They are configured with the default port, so they are updated if another user has
 * taken it.
 */
async function provideBrowser(browser: AgentsBrowser): Promise<void> {
  await browser.provideBrowser()
  const port = await browser.agentsPort()
  if (port !== BROWSER_PORT) await leadToBrowser(port)
}

function writeLauncher(): void {
  try {
    installCli()
  } catch (error) {
    console.error(`[quillmap] couldn't write the agents' command: ${(error as Error).message}`)
  }
}

function updateHooks(): void {
  for (const file of repairHooks()) console.log(`[quillmap] updated the hooks in ${file}: their program was gone`)
}

/** Imports images that agents showed while no engine was running. */
function importAllShown({ tracker, agents: { importShown } }: EngineContext): void {
  for (const { id, path, agents } of tracker.list()) for (const agent of agents) importShown(path, id, agent)
}
