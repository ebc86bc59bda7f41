import type { Analysis, AnalysisFile } from '../../common/records/analysis.ts'
import type { PendingEdits, WorkItem } from '../../common/records/work.ts'
import { type Html, html } from '../kit/html.ts'
import { grouped, plural } from '../kit/text.ts'

const STATUS_WORDS: Record<AnalysisFile['status'], string> = {
  added: 'new',
  modified: 'changed',
  deleted: 'deleted',
  renamed: 'renamed',
}

/** The change's files; before its first analysis, how that goes. */
export function filesView(change: WorkItem, analysis: Analysis | undefined, fetchError: string): Html {
  if (!analysis) return missingView(change, fetchError)
  const error = change.analysisError || fetchError
  if (!analysis.files.length && !error) return noteView('No files to show', 'Binary files are left out of this list.')
  const edited = new Set(change.pending?.files)
  return html`
    <div class="fhead"><h2>Files</h2>${change.pending && html`<span class="edits">${pendingWords(change.pending)}</span>`}</div>
    ${error && html`<p class="stale" role="status">Couldn’t update this list: ${error}</p>`}
    <ul class="files">${analysis.files.map((file) => fileView(file, edited.has(file.path)))}</ul>`
}

function fileView(file: AnalysisFile, edited: boolean): Html {
  const cut = file.path.lastIndexOf('/') + 1
  return html`<li class="frow" data-file="${file.path}" title="${file.oldPath ? `${file.oldPath} → ${file.path}` : file.path}">
    <span class="name cut">${file.path.slice(cut)}</span>
    <span class="folder cut">${file.path.slice(0, cut).replace(/\/$/, '')}</span>
    <span>${STATUS_WORDS[file.status]}</span>
    <span class="plus">${file.added > 0 && `+${grouped(file.added)}`}</span>
    <span class="minus">${file.removed > 0 && `−${grouped(file.removed)}`}</span>
    ${edited && html`<span class="edited" title="Edited since the last analysis">edited</span>`}
  </li>`
}

/** What became of the edits that the list doesn't show yet. */
function pendingWords({ state, files }: PendingEdits): string {
  return state === 'running' ? `Analyzing ${plural(files.length, 'edit')}…` : `${plural(files.length, 'file')} edited`
}

function missingView(change: WorkItem, fetchError: string): Html {
  if (fetchError) return noteView('Couldn’t load this change', fetchError)
  // There is an analysis, and it is here in a moment: nothing to say.
  if (change.version > 0) return html``
  if (change.analysisError) return noteView('Couldn’t analyze this change', change.analysisError)
  return noteView('Analyzing this change…', 'Its files show up here in a moment.')
}

function noteView(title: string, text: string): Html {
  return html`<div class="note" role="status"><b>${title}</b><p>${text}</p></div>`
}
