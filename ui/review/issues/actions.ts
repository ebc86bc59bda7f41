import { engineUrl } from '../../../common/engine-api.ts'
import { pageId } from '../../core/engine/attention.ts'
import { saveMarks } from '../../core/engine/save-marks.ts'
import { redraw, renderAll } from '../../core/state/redraw.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { exportedPage, marks, pageState } from '../../core/state/state.ts'
import { writeJson } from '../../core/state/storage.ts'
import { copyText, toast } from '../../kit/toast.ts'
import { currentFile, openFileAt } from '../model/selection.ts'
import { addRequest, composerBox } from '../talk/sending/drafts.ts'
import { currentFixAction } from '../talk/sending/send-action.ts'
import { issueByKey } from './collect.ts'
import { fixPrompt } from './words.ts'

export function dismissIssue(key: string): void {
  const { openId } = pageState
  if (!openId) return
  if (reviewState.issueSel === key) reviewState.issueSel = null
  void setDismissed(openId, key, true)
  toast('Dismissed', { label: 'Undo', run: () => void setDismissed(openId, key, false) })
}

export function restoreIssue(key: string): void {
  if (pageState.openId) void setDismissed(pageState.openId, key, false)
}

async function setDismissed(changeId: string, key: string, on: boolean): Promise<void> {
  const others = (marks.dismissed[changeId] ?? []).filter((other) => other !== key)
  const keys = on ? [...others, key] : others
  marks.dismissed = { ...marks.dismissed, [changeId]: keys }
  renderAll()
  redraw('list')
  if (exportedPage) writeJson('quillmap-dismissed', marks.dismissed)
  else {
    const again = () => void setDismissed(changeId, key, on)
    await saveMarks(
      engineUrl('POST /api/dismissed'),
      { session: changeId, keys, changed: [key], page: pageId },
      { changeId, again },
    )
  }
}

/** Writes a request to fix an issue into the composer at its line, or copies the request if no agent can get it. */
export function askToFix(key: string): void {
  const issue = issueByKey(key)
  if (!issue) return
  const file = currentFile()
  const request = fixPrompt(issue, file)
  if (currentFixAction().mode === 'copy') {
    void copyText(request, 'Copied')
    return
  }
  const place = issue.locations.find((at) => at.file === file) ?? issue.locations[0]!
  addRequest(composerBox(place), request)
  openFileAt(place.file, place.line)
}
