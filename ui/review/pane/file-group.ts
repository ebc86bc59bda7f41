import type { Analysis } from '../../../common/records/analysis.ts'
import { filesByPath } from '../../core/change/change-index.ts'
import { storyFile } from '../../core/change/open-story.ts'
import type { FileGroup } from '../../core/state/review-state.ts'
import { pageState } from '../../core/state/state.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { severityDot } from '../../kit/pieces/icons.ts'
import { lineCountsHtml } from '../../kit/pieces/sections.ts'
import { fileName } from '../../kit/pieces/text.ts'
import { inlineMarkdown } from '../embeds/agent-text.ts'
import { fileIssues } from '../issues/collect.ts'

export function fileGroupHtml(analysis: Analysis, { files }: FileGroup): Html {
  return html`<div class="group">${files.map((path) => rowHtml(analysis, path))}</div>`
}

function rowHtml(analysis: Analysis, path: string): Html {
  const file = filesByPath(analysis).get(path)
  const name = fileName(path)
  const [issue] = fileIssues(path)
  const open = pageState.comments.filter((comment) => comment.target.file === path && comment.status === 'open').length
  const told = storyFile(path)
  const text = told?.change ?? told?.fixed
  return html`<button class="hrow grow" data-sel="file:${path}">${
    file?.status === 'added'
      ? html`<i class="newfile" role="img" aria-label="New file"></i>`
      : html`<i class="newfile"></i>`
  }<span class="name cut${file?.status === 'deleted' && ' deleted'}" data-full="${name}" title="${path}">${name}</span>${
    issue && severityDot(issue.sev)
  }${open > 0 && html`<span class="n">○${open}</span>`}<span class="lines">${file && lineCountsHtml(file)}</span>${
    text && html`<small class="cut">${inlineMarkdown(text)}</small>`
  }</button>`
}
