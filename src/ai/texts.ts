import type { AiOffState, StoryWaiting } from '../../common/records/ai.ts'
import type { Comment } from '../../common/records/comments.ts'
import type { AnalysisEvent, EngineEvents } from '../../common/records/engine-events.ts'
import type { RiskCounts, RiskMarks, RiskSet } from '../../common/records/risks.ts'
import type { Story } from '../../common/records/story.ts'
import type { WalkPart } from '../../common/records/walkthrough.ts'
import type { UsageEvents } from '../account/usage/usage-events.ts'
import { contextFor } from '../agents/transcripts/change-context.ts'
import { loadNotAProblem } from '../work/session/work-state.ts'
import type { WorktreeSession } from '../work/session/worktree-session.ts'
import type { Workspace } from '../work/workspace.ts'
import type { WriteOptions } from './files/sent.ts'
import { storyError } from './models/answer.ts'
import { aiIsOff, type ModelSettings, storySettings } from './models/model-settings.ts'
import { changeRisks } from './risks/risks.ts'
import { type RiskOptions, walkRisks } from './risks/walk-risks.ts'
import {
  countRisks,
  isDone,
  keptOnError,
  planStory,
  STORY_DELAYS,
  type StoryAsk,
  type StoryDelays,
} from './schedule.ts'
import { writeStory } from './story/story.ts'
import { walkPlan } from './walks/walk-plan.ts'
import type { WriteRun } from './write-run.ts'

const RISK_IDLE_MS = 90_000
const WRITES_AT_ONCE = 2
const AFTER_STEP_MS = 15_000
/** An analysis so soon after an agent's last step is that of its last edits. */
const AFTER_STOP_MS = 60_000
const AFTER_LAST_EDITS_MS = 5000

/** A change's story as it was written last, also when the change has gone on since. */
export interface StoryEntry {
  /** What it was written for; '' when something of it is still to be written. */
  key: string
  summarized: boolean
  story: Story
  /** The change's version when this was set. */
  version: number
}

interface StoryTimer extends StoryWaiting {
  timer: NodeJS.Timeout
  summarize: boolean
}

interface RiskRun {
  version: number
  /** Why it failed, in a sentence. */
  error?: string
}

/** The engine's part that has stories, walkthroughs and risks written. Changes go by their ids. */
export interface AiTexts {
  stories: Map<string, StoryEntry>
  storyTimers: Map<string, StoryWaiting>
  /** Those whose story is being written. */
  storyRunning: Set<string>
  /** The last risks written for each. */
  lastRisks: Map<string, RiskSet>
  risking: Map<string, RiskRun>
  /** Other texts that are being written, by keys of the routes' own. */
  walking: Map<string, WriteRun>
  /** What a story is written for: this version of the change, by these models. */
  storyKey(session: WorktreeSession, settings: ModelSettings): string
  /** The story waits for a free hand. */
  storyQueued(id: string): boolean
  /** A change's open risks in numbers, as a member of its work item; `marks` are those of all changes. */
  riskCounts(id: string, comments: readonly Comment[], marks: Record<string, RiskMarks>): { risks?: RiskCounts }
  /** Has a change's story written when its time has come. `look`: somebody opened it. */
  queueStory(id: string, ask?: StoryAsk & { look?: boolean }): void
  /** The same for every listed change: there is somebody to write them now. */
  queueStories(): void
  /** An agent has finished a step on a change, whose story is written a moment later. */
  stepEnded(id: string): void
  /** Has the risks of a change written as it is now, unless they are being written. */
  assessRisks(id: string, force?: boolean): void
  /** The same for every change that has come to rest. */
  idleRisks(): void
  /** Tells the pages of a new analysis, and has its story written when the change is quiet. */
  onAnalysis(event: AnalysisEvent): void
  /** What every writer of the change's texts is handed; nothing before its first analysis. */
  writeOptions(session: WorktreeSession, settings: ModelSettings): WriteOptions | undefined
  riskOptions(session: WorktreeSession, settings: ModelSettings): Omit<RiskOptions, 'generate'> | undefined
  /** Ends what waits for its time. */
  endStories(): void
  /** How often to look for changes at rest; undefined for an engine that writes no risks by itself. */
  riskIdleMs: number | undefined
}

export interface AiTextsNeeds {
  ws: Workspace
  persist: boolean
  usage: Pick<UsageEvents, 'capture'>
  /** The open pages. */
  clients: { readonly size: number }
  send<K extends 'analysis' | 'story' | 'risks'>(name: K, data: EngineEvents[K]): void
}

export interface AiTextsOptions {
  storyDelays?: Partial<StoryDelays>
  /** How long a change and its agents must have been quiet before its risks are written. */
  riskIdleMs?: number
}

/** What is answered while nobody can write. */
export const aiOffState = (): AiOffState => ({ state: 'off', ...(aiIsOff() && { disabled: true }) })

export const NO_CONTEXT: WriteOptions['context'] = async () => ({
  commits: '',
  prBody: '',
  chat: '',
  touched: new Map(),
})

export function createAiTexts(needs: AiTextsNeeds, options: AiTextsOptions = {}): AiTexts {
  const { ws, persist, usage, clients, send } = needs
  const { settleMs, quietMs, gapMs } = { ...STORY_DELAYS, ...options.storyDelays }
  const riskIdleMs = options.riskIdleMs ?? RISK_IDLE_MS

  const stories = new Map<string, StoryEntry>()
  const queue = new Map<string, { summarize: boolean; force: boolean }>()
  const running = new Set<string>()
  const timers = new Map<string, StoryTimer>()
  const lastAuto = new Map<string, number>()
  /** When an agent last finished a step on each change, in milliseconds. */
  const lastStop = new Map<string, number>()
  const lastRisks = new Map<string, RiskSet>()
  const risking = new Map<string, RiskRun>()
  const riskedVersion = new Map<string, number>()
  const listChanged = () => void ws.emit('sessions')

  const storyKey = ({ version }: WorktreeSession, { model, fileModel }: ModelSettings) =>
    [version, model, fileModel].join('|')

  function stateOf(session: WorktreeSession, settings: ModelSettings) {
    const entry = stories.get(session.id)
    return { current: entry?.key === storyKey(session, settings), summarized: entry?.summarized === true }
  }

  function writeOptions(session: WorktreeSession, settings: ModelSettings): WriteOptions | undefined {
    const { id, repo, path, base, analysis } = session
    if (!analysis) return undefined
    const context = () => {
      const pr = ws.list().find((work) => work.id === id)?.pr
      return contextFor(path, base || 'HEAD', ws.agentsIn(id), pr)
    }
    return { repo, worktree: path, analysis, settings, context }
  }

  function riskOptions(session: WorktreeSession, settings: ModelSettings) {
    const all = writeOptions(session, settings)
    return all && { ...all, atlas: ws.atlases.get(session.repo) ?? null, notAProblem: loadNotAProblem(session.id) }
  }

  function queueStory(id: string, ask: StoryAsk & { look?: boolean } = {}): void {
    const settings = storySettings()
    const session = ws.get(id)
    if (!settings || !session?.version) return
    const { summarize = false, manual = false, force = false, look = false } = ask
    const timer = timers.get(id)
    const plan = planStory(ask, {
      ...stateOf(session, settings),
      now: Date.now(),
      lastAuto: lastAuto.get(id) ?? 0,
      gapMs,
      older: ws.older.has(id),
      // The last change looked at stays the focused one when the page is closed.
      watched: look || (ws.focused === id && clients.size > 0),
      hasAgents: ws.agentsIn(id).length > 0,
      summaryWaits: timer?.summarize === true,
    })
    if (plan.write === 'nothing') return
    if (manual) lastAuto.delete(id)
    if (plan.write === 'lines') {
      if (!queue.has(id)) queue.set(id, { summarize: false, force: false })
      runStories()
      return
    }
    clearTimeout(timer?.timer)
    timers.delete(id)
    if (plan.write !== 'later') {
      enqueue(id, summarize || force, force)
      return
    }
    const { delayMs, reason } = plan
    const fire = () => {
      timers.delete(id)
      lastAuto.set(id, Date.now())
      enqueue(id, summarize, false)
    }
    timers.set(id, { timer: setTimeout(fire, delayMs).unref(), summarize, until: Date.now() + delayMs, reason })
    listChanged()
  }

  function enqueue(id: string, summarize: boolean, force: boolean): void {
    const queued = queue.get(id)
    queue.set(id, { summarize: summarize || queued?.summarize === true, force: force || queued?.force === true })
    runStories()
  }

  function runStories(): void {
    while (running.size < WRITES_AT_ONCE) {
      const free = [...queue.keys()].filter((id) => !running.has(id))
      const id = free.find((each) => each === ws.focused) ?? free[0]
      if (id === undefined) return
      const { summarize, force } = queue.get(id)!
      queue.delete(id)
      const settings = storySettings()
      const session = ws.get(id)
      if (!settings || !session?.version || (!force && isDone(stateOf(session, settings), summarize))) continue
      void runStory(session, settings, { summarize, force })
    }
  }

  async function runStory(
    session: WorktreeSession,
    settings: ModelSettings,
    how: { summarize: boolean; force: boolean },
  ) {
    const { id, version } = session
    // The session changes in place while the story is written.
    const writtenFor = storyKey(session, settings)
    const keep = (story: Story, isWhole: boolean) => {
      stories.set(id, {
        story,
        key: isWhole ? writtenFor : '',
        // After a failure, what was to be written is still to be written.
        summarized: isWhole && !story.summaryStale && !story.error,
        version: session.version,
      })
      send('story', { session: id })
    }
    const done = (story: Story) => keep(story, story.state !== 'error' && !story.files.some(({ failed }) => failed))

    running.add(id)
    listChanged()
    try {
      const written = writeOptions(session, settings)!
      done(await writeStory({ ...written, ...how, onProgress: (story) => keep(story, false) }))
    } catch (error) {
      done(keptOnError(stories.get(id)?.story, settings.model, storyError(error)))
    }
    running.delete(id)
    listChanged()
    const now = ws.get(id)
    if (now && now.version !== version) queueStory(id, { delayMs: settleMs })
    runStories()
  }

  /** What the change is reviewed by: the parts of its plan, or itself as a whole. */
  async function partsOf(written: WriteOptions): Promise<(WalkPart | undefined)[]> {
    const plan = await walkPlan({ ...written, context: NO_CONTEXT, generate: false })
    return plan && plan !== 'small' ? plan.parts : [undefined]
  }

  function assessRisks(id: string, force = false): void {
    const settings = storySettings()
    const session = ws.get(id)
    const options = settings && session && riskOptions(session, settings)
    const last = risking.get(id)
    if (!options || (last && last.error === undefined)) return
    const { version } = session
    const run: RiskRun = { version }
    risking.set(id, run)
    riskedVersion.set(id, version)
    send('risks', { session: id })
    void writeRisks(id, options, force)
      .then(
        () => risking.delete(id),
        (error) => void Object.assign(run, { error: storyError(error) }),
      )
      .finally(() => {
        send('risks', { session: id })
        listChanged()
      })
  }

  async function writeRisks(id: string, options: Omit<RiskOptions, 'generate'>, force: boolean): Promise<void> {
    const review = { ...options, generate: true }
    if (force) for (const part of await partsOf(options)) await walkRisks({ ...review, part, force })
    const risks = await changeRisks(review)
    if (!risks) return
    lastRisks.set(id, risks)
    usage.capture('risks written', { risks: risks.risks.length })
  }

  function idleRisks(): void {
    const now = Date.now()
    for (const { id, agents, older, lastChange = 0 } of ws.list()) {
      const session = ws.get(id)
      const quietSince = Math.max(lastChange, ...agents.map(({ lastSeen }) => lastSeen))
      const isWorking = agents.some(({ state }) => state === 'working')
      if (!session?.version || older || isWorking || now - quietSince < riskIdleMs) continue
      if (riskedVersion.get(id) !== session.version) assessRisks(id)
    }
  }

  function onAnalysis(event: AnalysisEvent): void {
    const { session: id, version, reason } = event
    send('analysis', event)
    const session = ws.get(id)
    if (!session) return
    if (reason === 'new work detected') usage.capture('change analyzed', { files: session.summary?.filesChanged ?? 0 })
    if (Date.now() - (lastStop.get(id) ?? 0) < AFTER_STOP_MS) {
      queueStory(id, { summarize: true, delayMs: AFTER_LAST_EDITS_MS })
    } else if (ws.agentsIn(id).length > 0) queueStory(id, { delayMs: settleMs })
    else queueStory(id, { summarize: true, delayMs: quietMs })
    console.log(`[quillmap] ${session.repoName}@${session.branch} v${version}: ${reason}`)
  }

  return {
    stories,
    storyTimers: timers,
    storyRunning: running,
    lastRisks,
    risking,
    walking: new Map(),
    storyKey,
    storyQueued: (id) => queue.has(id),
    riskCounts(id, comments, marks) {
      const risks = countRisks(lastRisks.get(id), comments, marks[id])
      return risks ? { risks } : {}
    },
    queueStory,
    queueStories() {
      for (const { id } of ws.list()) queueStory(id)
    },
    stepEnded(id) {
      lastStop.set(id, Date.now())
      queueStory(id, { summarize: true, delayMs: AFTER_STEP_MS })
    },
    assessRisks,
    idleRisks,
    onAnalysis,
    writeOptions,
    riskOptions,
    endStories() {
      for (const { timer } of timers.values()) clearTimeout(timer)
    },
    riskIdleMs: persist || riskIdleMs < RISK_IDLE_MS ? riskIdleMs : undefined,
  }
}
