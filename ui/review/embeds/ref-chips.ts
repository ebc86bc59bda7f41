import { engineUrl } from '../../../common/engine-api.ts'
import { filesByPath } from '../../core/change/change-index.ts'
import { changeOpen, currentChange } from '../../core/change/changes.ts'
import { openChange } from '../../core/engine/page-api.ts'
import { postJson } from '../../core/engine/requests.ts'
import { perAnalysis } from '../../core/state/per-analysis.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { fragment } from '../../kit/markup/draw.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { fileName } from '../../kit/pieces/text.ts'
import { toast } from '../../kit/toast.ts'
import { type FileRef, linesOf, matchChanged, refLabel } from '../../text/refs.ts'
import { showMoreLines } from '../diff/more-lines.ts'
import { openFileAt } from '../model/selection.ts'
import { noteEmbedsChanged } from './embeds-version.ts'

/** Limits of the engine for one request: the number of paths, and the length of each in characters. */
const PATHS_AT_ONCE = 200
const MOST_LENGTH = 500

/** Lines shown above and below a reference. */
export const CONTEXT_LINES = 3

/** Files of the worktree that references point to, by change id, `|` and the written path. */
const refCache = new Map<string, string>()
/**
 * Written paths without a file. They are looked up again after each analysis, because agents mention files that they
 * have just created.
 */
const noFile = perAnalysis(() => new Set<string>())
/** Paths that the engine is looking up. */
const lookups = perAnalysis(() => new Set<string>())
const changedPaths = perAnalysis(({ files }): ReadonlySet<string> => new Set(files.map(({ path }) => path)))

/** Returns the file that a written path refers to, null if there is none, or undefined if only the engine can tell. */
export function knownRefPath(path: string): string | null | undefined {
  const { analysis, openId } = pageState
  const key = `${openId}|${path}`
  const known = refCache.get(key)
  if (known || !analysis || !changeOpen()) return known
  const changed = matchChanged(path, changedPaths(analysis), currentChange()?.path ?? '')
  if (changed) refCache.set(key, changed)
  return changed ?? (exportedPage || noFile(analysis).has(path) ? null : undefined)
}

/**
 * Renders a reference: as a chip, as the original words if there is no such file, or as a placeholder until the engine
 * has looked it up.
 */
export function placeRef(ref: FileRef, words: Html): Html {
  const path = knownRefPath(ref.path)
  if (path) return refChipHtml(path, ref)
  if (path === null) return words
  queueRefResolve()
  return html`<span class="fref-p" data-ref="${JSON.stringify(ref)}">${words}</span>`
}

export function refChipHtml(path: string, { line, end }: Pick<FileRef, 'line' | 'end'>): Html {
  const place = `${path}${linesOf({ line, end })}`
  // An exported page has no preview that shows the path.
  const title = exportedPage && place
  return html`<span class="fref" role="link" tabindex="0" data-file="${path}" data-line="${line ?? ''}" data-end="${end ?? ''}" aria-label="Open ${place}" title="${title}">${icons.file}<span class="fl">${refLabel({ path, line, end })}</span></span>`
}

let refBatchQueued = false

function queueRefResolve(): void {
  if (refBatchQueued || exportedPage) return
  refBatchQueued = true
  // Wait until everything is drawn, to look up all references together.
  setTimeout(resolvePendingRefs)
}

async function resolvePendingRefs(): Promise<void> {
  refBatchQueued = false
  const { analysis, openId } = pageState
  if (!analysis || !changeOpen()) return
  const none = noFile(analysis)
  const running = lookups(analysis)
  const asked = new Set<string>()
  for (const { ref } of placeholders()) {
    if (ref.path.length > MOST_LENGTH) none.add(ref.path)
    else if (knownRefPath(ref.path) === undefined && !running.has(ref.path)) asked.add(ref.path)
  }
  const paths = [...asked]
  for (const path of paths) running.add(path)
  const url = engineUrl('POST /api/refs', openChange())
  for (let at = 0; at < paths.length; at += PATHS_AT_ONCE) {
    const some = paths.slice(at, at + PATHS_AT_ONCE)
    const { paths: meant } = await postJson(url, { paths: some })
    if (!meant) break
    for (const path of some) {
      const file = meant[path]
      if (file) refCache.set(`${openId}|${path}`, file)
      else none.add(path)
    }
  }
  for (const path of paths) running.delete(path)
  noteEmbedsChanged()
  if (pageState.openId === openId) showKnown()
}

function placeholders(): { el: Element; ref: FileRef }[] {
  return [...document.querySelectorAll<HTMLElement>('.fref-p[data-ref]')].map((el) => ({
    el,
    ref: JSON.parse(el.dataset.ref!),
  }))
}

function showKnown(): void {
  for (const { el, ref } of placeholders()) {
    const path = knownRefPath(ref.path)
    if (path) el.replaceWith(fragment(refChipHtml(path, ref)))
    else if (path === null) el.replaceWith(...el.childNodes)
  }
}

export function isInChange(path: string): boolean {
  return pageState.analysis !== null && filesByPath(pageState.analysis).has(path)
}

/** Opens a reference: in its diff if the change contains the file, otherwise in the user's editor. */
export async function openFileRef({ path, line, end }: FileRef): Promise<void> {
  const { analysis, openId } = pageState
  const file = analysis && filesByPath(analysis).get(path)
  if (!file) return exportedPage ? toast(`${fileName(path)} isn't part of this change`) : openInEditor(path, line)
  const shown = file.status === 'deleted' ? undefined : line
  const isInDiff = file.hunks.some(({ lines }) => lines.some(({ newNo }) => newNo === shown))
  if (shown && !isInDiff && !exportedPage) {
    await showMoreLines(path, shown - CONTEXT_LINES, (end ?? shown) + CONTEXT_LINES)
    if (pageState.openId !== openId) return
  }
  openFileAt(path, shown, { compose: false })
}

async function openInEditor(file: string, line: number | undefined): Promise<void> {
  const { editor, error } = await postJson(engineUrl('POST /api/open', openChange()), { file, line })
  if (editor) toast(`Opened ${fileName(file)}${linesOf({ line })} in ${editor}`)
  else toast(error ?? 'Couldn’t open that file')
}
