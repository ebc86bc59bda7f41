import type { StoryWaiting } from '../../common/records/ai.ts'
import type { AnalysisEvent, EngineEvents } from '../../common/records/engine-events.ts'
import type { Story, StoryReply } from '../../common/records/story.ts'
import type { WorkItem } from '../../common/records/work.ts'
import type { UsageEvents } from '../account/usage/usage-events.ts'
import type { WorktreeSession } from '../work/session/worktree-session.ts'
import type { Workspace } from '../work/workspace.ts'
import type { ChangeOptions } from './change-options.ts'
import { storyError } from './models/answer.ts'
import { type ModelSettings, storySettings } from './models/model-settings.ts'
import { writeStory } from './story/story.ts'
import { isDone, keptOnError, planStory, STORY_DELAYS, type StoryAsk, type StoryDelays } from './story-schedule.ts'

const WRITES_AT_ONCE = 2
const AFTER_STEP_MS = 15_000
/** An analysis so soon after an agent's last step is that of its last edits. */
const LAST_EDITS_MS = 60_000
const AFTER_LAST_EDITS_MS = 5000

/** A change's story as it was written last, also when the change has gone on since. */
interface StoryEntry {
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

/** The changes' stories, and when each is written. Changes go by their ids. */
export interface Stories {
  /** Has the story of every listed change written when its time has come: there is somebody to write them now. */
  queueStories(): void
  /** An agent has finished a step on a change, whose story is written a moment later. */
  stepEnded(id: string): void
  /** Tells the pages of a new analysis, and has its story written when the change is quiet. */
  onAnalysis(event: AnalysisEvent): void
  /** A change's story for somebody who looks at it, which has it written; `retry` also when it failed or is there. */
  readStory(session: WorktreeSession, settings: ModelSettings, how: { retry: boolean; force: boolean }): StoryReply
  /** Whether a change's story is being written or waits for that, as members of its work item. */
  storyProgress(id: string): Pick<WorkItem, 'storyWaiting' | 'storyWriting'>
  /** Ends what waits for its time. */
  endStories(): void
}

export interface StoryNeeds {
  ws: Workspace
  usage: Pick<UsageEvents, 'capture'>
  /** Whether any page is open. */
  hasPages(): boolean
  send<K extends 'analysis' | 'story'>(name: K, data: EngineEvents[K]): void
}

export function createStories(
  { ws, usage, hasPages, send }: StoryNeeds,
  { writeOptions }: ChangeOptions,
  delays?: Partial<StoryDelays>,
): Stories {
  const { settleMs, quietMs, gapMs } = { ...STORY_DELAYS, ...delays }
  const stories = new Map<string, StoryEntry>()
  const queue = new Map<string, { summarize: boolean; force: boolean }>()
  /** Those whose story is being written. */
  const running = new Set<string>()
  const timers = new Map<string, StoryTimer>()
  const lastAuto = new Map<string, number>()
  /** When an agent last finished a step on each, in milliseconds. */
  const lastStep = new Map<string, number>()
  const listChanged = () => void ws.emit('sessions')

  function stateOf(session: WorktreeSession, settings: ModelSettings) {
    const entry = stories.get(session.id)
    return { current: entry?.key === storyKey(session, settings), summarized: entry?.summarized === true }
  }

  /** Has a change's story written when its time has come. `look`: somebody opened it. */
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
      watched: look || (ws.focused === id && hasPages()),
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

  function onAnalysis(event: AnalysisEvent): void {
    const { session: id, version, reason } = event
    send('analysis', event)
    const session = ws.get(id)
    if (!session) return
    const files = session.written?.summary.filesChanged ?? 0
    if (reason === 'new work detected') usage.capture('change analyzed', { files })
    if (Date.now() - (lastStep.get(id) ?? 0) < LAST_EDITS_MS) {
      queueStory(id, { summarize: true, delayMs: AFTER_LAST_EDITS_MS })
    } else if (ws.agentsIn(id).length > 0) queueStory(id, { delayMs: settleMs })
    else queueStory(id, { summarize: true, delayMs: quietMs })
    console.log(`[quillmap] ${session.repoName}@${session.branch} v${version}: ${reason}`)
  }

  function readStory(
    session: WorktreeSession,
    settings: ModelSettings,
    { retry, force }: { retry: boolean; force: boolean },
  ): StoryReply {
    const { id, version } = session
    const before = stories.get(id)
    if (retry) {
      // Its story stays on the page meanwhile.
      if (before) stories.set(id, { ...before, key: '' })
      queueStory(id, { summarize: true, manual: true, force })
    }
    const entry = stories.get(id)
    const isRunning = running.has(id)
    const timer = timers.get(id)
    if (entry?.key === storyKey(session, settings)) {
      return { ...entry.story, ...(timer && !isRunning && { waiting: waitingOf(timer) }) }
    }
    const working = { ...(entry?.story ?? { files: [] }), state: 'working' as const, model: settings.model }
    if (isRunning || queue.has(id)) return working
    // A look doesn't try again what failed for this very version: the page looks whenever it hears of a failure.
    if (entry && !timer && entry.version === version) {
      if (entry.story.error) return { ...entry.story, state: 'error' }
      if (entry.story.files.some(({ failed }) => failed)) return entry.story
    }
    ws.focus(id)
    queueStory(id, { summarize: !entry?.story.summary, look: true })
    return working
  }

  return {
    queueStories() {
      for (const { id } of ws.list()) queueStory(id)
    },
    stepEnded(id) {
      lastStep.set(id, Date.now())
      queueStory(id, { summarize: true, delayMs: AFTER_STEP_MS })
    },
    onAnalysis,
    readStory,
    storyProgress(id) {
      if (running.has(id)) return { storyWriting: true }
      const timer = timers.get(id)
      return timer ? { storyWaiting: waitingOf(timer) } : {}
    },
    endStories() {
      for (const { timer } of timers.values()) clearTimeout(timer)
    },
  }
}

/** What a story is written for: this version of the change, by these models. */
const storyKey = ({ version }: WorktreeSession, { model, fileModel }: ModelSettings) =>
  [version, model, fileModel].join('|')

const waitingOf = ({ until, reason }: StoryTimer): StoryWaiting => ({ until, reason })
