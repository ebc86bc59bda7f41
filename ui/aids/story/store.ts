import { engineUrl } from '../../../common/engine-api.ts'
import type { AiOffState } from '../../../common/records/ai.ts'
import type { Story, StoryReply } from '../../../common/records/story.ts'
import { currentRepo } from '../../core/change/changes.ts'
import { openStory } from '../../core/change/open-story.ts'
import { joinWishes, oneAtATime } from '../../core/engine/one-at-a-time.ts'
import { openChange, pageApi } from '../../core/engine/page-api.ts'
import { getJson } from '../../core/engine/requests.ts'
import { aidsState } from '../../core/state/aids-state.ts'
import { perChange } from '../../core/state/per-change.ts'
import { redraw, renderAll } from '../../core/state/redraw.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { readJson, writeJson } from '../../core/state/storage.ts'
import { oncePerFrame } from '../../kit/markup/once-per-frame.ts'
import { folderName } from '../../kit/pieces/text.ts'
import { nodeById, setSelectionPath } from '../../review/model/selection.ts'
import { type Landed, NEWS_MS } from './status.ts'

const OPENED = 'quillmap-opened'
const MOST_OPENED = 500
const ATLAS_AFTER_MS = 2000

/** Updates that are shown for a few seconds. */
const news = perChange(() => ({
  /** Texts that were outdated before, by file path or "" for the summary. `freshMarks`: when they were updated. */
  staleBefore: new Set<string>(),
  freshMarks: new Map<string, number>(),
  landed: null as Landed | null,
}))

export const renewedAt = (path: string) => news.freshMarks.get(path)
export const landedNote = () => news.landed

/** Shows the result of a new analysis for a few seconds. */
export function showLanded(text: string): void {
  news.landed = { text, until: Date.now() + NEWS_MS }
  redraw('strip')
  redrawLater()
}

/** Redraws the strip when recent updates are no longer news. */
function redrawLater(): void {
  setTimeout(() => redraw('strip'), NEWS_MS + 100)
}

interface Wishes {
  /** Rewrites outdated texts. */
  retry?: boolean
  /** Rewrites all texts. */
  force?: boolean
}

/** While the engine writes a story, it reports each line. The page loads them at most this often. */
const ASK_EACH_MS = 500

let last = { change: '', at: 0, next: undefined as Promise<void> | undefined }

/** Loads and shows the story of a change. Throttled, unless texts are to be rewritten. */
export function loadStory(changeId: string, retry = false, force = false): Promise<void> {
  if (retry || force) return load(changeId, { retry, force })
  if (last.change !== changeId) last = { change: changeId, at: 0, next: undefined }
  const own = last
  const ask = () => {
    Object.assign(own, { at: Date.now(), next: undefined })
    return load(changeId, {})
  }
  const wait = own.at + ASK_EACH_MS - Date.now()
  if (!own.next && wait <= 0) return ask()
  own.next ??= new Promise((done) => setTimeout(done, wait)).then(ask)
  return own.next
}

const load = oneAtATime(async (changeId, wishes: Wishes) => {
  if (exportedPage || changeId !== pageState.openId) return
  const asked = getJson(engineUrl('GET /api/story', { ...openChange(), ...wishes }))
  const answer = await asked.catch((): AiOffState => ({ state: 'off' }))
  if (changeId === pageState.openId) takeStory(changeId, answer)
}, joinWishes)

function takeStory(changeId: string, answer: StoryReply | AiOffState): void {
  const before = openStory()
  aidsState.storyOff = answer.state === 'off'
  if (answer.state === 'off') aidsState.aiDisabled = answer.disabled === true
  const story = answer.state === 'off' ? null : answer
  if (story) noteRenewed(story)
  openOnlyFile(changeId, story?.smallFiles)
  prefetchAtlas()
  aidsState.story = story && { ...story, session: changeId }
  redraw('strip')
  if (shownLines(before) !== shownLines(story)) drawLines()
}

/** Marks texts that are no longer outdated as updated. Waits for the end of writing, because they may still change. */
function noteRenewed({ state, files, summaryStale }: Story): void {
  const stale = new Set(files.flatMap((file) => (file.stale ? file.path : [])))
  if (summaryStale) stale.add('')
  const fresh = state === 'working' ? [] : [...news.staleBefore].filter((path) => !stale.has(path))
  for (const path of fresh) news.freshMarks.set(path, Date.now())
  if (fresh.length > 0) redrawLater()
  news.staleBefore = stale
}

/** Returns the parts of a story that the map and the pane show. */
function shownLines(story: Story | null): string {
  return JSON.stringify(story?.files.map(({ path, role, change, fixed, stale }) => [path, role, change, fixed, stale]))
}

/** Runs once per frame, because lines arrive one after the other. */
const drawLines = oncePerFrame(() => {
  redraw('map')
  // The overview shows these lines, too.
  if (!pageState.selectedId) redraw('pane')
})

/** Ids of changes whose story was loaded before. */
let openedChanges: Set<string> | undefined

/** If a small change has only one code file, opens it when the story is loaded for the first time. */
function openOnlyFile(changeId: string, small: readonly string[] = []): void {
  openedChanges ??= new Set(readJson<string[]>(OPENED, []))
  const isFirst = !openedChanges.has(changeId)
  openedChanges.add(changeId)
  const node = small.length === 1 && nodeById(`file:${small[0]}`)
  if (!isFirst || !node || pageState.selectedPath.length > 0) return
  writeJson(OPENED, [...openedChanges].slice(-MOST_OPENED))
  setSelectionPath([node.id])
  pageState.tab = 'code'
  queueMicrotask(renderAll)
}

let atlasPrefetch: ReturnType<typeof setTimeout> | undefined

/** The atlas improves the map and the search, but isn't needed at once. */
function prefetchAtlas(): void {
  if (pageState.atlas) return
  atlasPrefetch ??= setTimeout(async () => {
    const asked = atlasPrefetch
    const atlas = await pageApi.atlas().catch(() => null)
    if (pageState.atlas || asked !== atlasPrefetch || atlas?.repo !== folderName(currentRepo() ?? '')) return
    pageState.atlas = atlas
  }, ATLAS_AFTER_MS)
}

/** Called when the user selects another project. */
export function forgetAtlasPrefetch(): void {
  clearTimeout(atlasPrefetch)
  atlasPrefetch = undefined
}
