import { FILE_STATUSES } from '../../../../common/file-statuses.ts'
import type { AnalysisFile } from '../../../../common/records/analysis.ts'
import { viewedState } from '../../../core/viewed.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { icons, severityDot } from '../../../kit/pieces/icons.ts'
import { lineCountsHtml } from '../../../kit/pieces/sections.ts'
import { fileName, plural } from '../../../kit/pieces/text.ts'
import { treeCommentMark } from '../../../review/talk/cards/summary.ts'
import type { FileFacts } from './file-facts.ts'
import { type FileRow, type FolderRow, GENERATED_GROUP, indentOf } from './tree-rows.ts'

/** Data that all rows of the tree use. */
export interface RowContext {
  /** By path. */
  changed: ReadonlyMap<string, AnalysisFile>
  facts: FileFacts
  /** Files edited since the analysis. */
  edited: ReadonlySet<string>
  selected: string | undefined
  /** Files related to the selection, and their parent folders. */
  lit: ReadonlySet<string>
  litFolders: ReadonlySet<string>
}

export function folderRowHtml({ folder, name, depth, open }: FolderRow, { facts, litFolders }: RowContext): Html {
  const group = folder === GENERATED_GROUP
  return html`<div class="dir${group && ' group'}${litFolders.has(folder) && ' anc'}" role="row" aria-level="${
    depth + 1
  }" aria-expanded="${String(open)}" data-tdir="${folder}" title="${!group && folder}" style="--ind:${indentOf(depth)}px"><span role="gridcell">${
    open ? icons.chevronDown : icons.chevronRight
  }<span class="tname" data-full="${name}">${name}</span><span class="meta">${folderMark(folder, facts)}</span></span></div>`
}

function folderMark(folder: string, { broken, unread }: FileFacts): Html | false {
  if (broken.has(folder)) return severityDot('bad')
  return unread.has(folder) && html`<span class="unread" title="Unread reply in this folder">↩</span>`
}

export function fileRowHtml({ file: path, depth, generated }: FileRow, context: RowContext): Html {
  const { facts, selected, lit } = context
  const file = context.changed.get(path)
  const edited = context.edited.has(path)
  const viewed = viewedState(path)
  const name = fileName(path)
  const issue = file && facts.issues.get(path)
  const looks = [
    'file',
    !file && 'ctx',
    file?.status === 'deleted' && 'del',
    generated && 'gen',
    viewed,
    path === selected && 'sel',
    lit.has(path) && 'onpath',
  ]
  const heard = [
    name,
    file && FILE_STATUSES[file.status].word,
    viewed === 'viewed' && 'viewed',
    issue && 'has issues',
    plural(facts.comments.get(path)?.length ?? 0, 'comment'),
  ]
  return html`<div class="${looks.filter(Boolean).join(' ')}" role="row" aria-label="${heard.filter((word) => word && word !== '0 comments').join(', ')}" aria-level="${depth + 1}" aria-selected="${String(
    path === selected,
  )}" data-tfile="${path}" title="${titleOf(path, file, viewed, edited)}" style="--ind:${indentOf(depth)}px"><span role="gridcell">${toggleHtml(
    name,
    file,
    viewed,
  )}<span class="tname" data-full="${name}">${name}</span><span class="meta">${issue && severityDot(issue)}${treeCommentMark(
    facts.comments.get(path) ?? [],
  )}${edited && html`<span class="edited">edited</span>`}</span>${
    !edited && file && !file.binary && html`<span class="counts"><span>${lineCountsHtml(file)}</span></span>`
  }${viewed === 'viewed' && html`<span class="tick" role="img" aria-label="Viewed">✓</span>`}</span></div>`
}

function titleOf(path: string, file: AnalysisFile | undefined, viewed: string, edited: boolean): string {
  return [
    path,
    file?.oldPath && file.status === 'renamed' && `renamed from ${file.oldPath}`,
    file?.status === 'deleted' && 'deleted',
    viewed === 'changed' && 'changed since you viewed it',
    edited && 'edited since this analysis',
  ]
    .filter(Boolean)
    .join(' · ')
}

/** A checkbox while the pointer is over it, otherwise a symbol for the file's state. */
function toggleHtml(name: string, file: AnalysisFile | undefined, viewed: string): Html {
  const on = viewed === 'viewed'
  const letter = file ? FILE_STATUSES[file.status].letter : 'ctx'
  return html`<button class="vt ${letter}" tabindex="-1" disabled="${!file && ''}" data-key="v" data-tip="${
    on ? 'Viewed' : 'Mark viewed'
  }" aria-label="${on ? 'Mark not viewed' : 'Mark viewed'}: ${name}">${signOf(letter, viewed)}<i class="box">${
    on && icons.check
  }</i></button>`
}

function signOf(letter: string, viewed: string): Html | string {
  if (viewed === 'changed') return html`<span class="sign">◌</span>`
  if (letter === 'A') return html`<span class="sign new" role="img" aria-label="New file"></span>`
  return letter === 'ctx' ? html`<span class="sign">·</span>` : ''
}
