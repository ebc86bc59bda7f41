import { openSetup } from '../../../aids/setup/setup-sheet.ts'
import { currentRepo } from '../../../core/change/changes.ts'
import { rescan } from '../../../core/engine/rescan.ts'
import { shortcutKeys } from '../../../core/shortcuts.ts'
import { exportedPage, hasCodebase, listFlags, marks, pageState, projectState } from '../../../core/state/state.ts'
import { folderName } from '../../../kit/pieces/text.ts'
import { fetchMain } from '../../../shell/changes/fetch-main.ts'
import { openReviewForm } from '../../../shell/changes/review-form.ts'
import { adoptProfile } from '../../../shell/codebase/start.ts'
import { openChange } from '../../../shell/open/open-change.ts'
import { pickProject } from '../../../shell/project/start.ts'
import type { Command } from './command.ts'

export function projectCommands(): Command[] {
  const live = !exportedPage
  const { repoList } = listFlags
  const others = repoList.length > 1 ? repoList.filter((path) => path !== projectState.project) : []
  return [
    {
      id: 'review',
      label: 'Review a branch or PR…',
      key: shortcutKeys('review'),
      when: live,
      run: openReviewForm,
    },
    {
      id: 'fetchMain',
      label: 'Fetch main',
      keywords: 'update pull origin',
      when: live,
      run: () => void fetchMain(),
    },
    {
      id: 'addProject',
      label: 'Add project…',
      when: live,
      run: () => openSetup('project'),
    },
    ...others.map((path) => ({
      id: `proj-${path}`,
      label: `Switch to ${folderName(path)}`,
      keywords: 'project',
      run: () => pickProject(path),
    })),
    {
      id: 'rescan',
      label: 'Rescan codebase',
      when: live && repoList.length > 0,
      run: () => void rescan(currentRepo()!),
    },
    {
      id: 'profile',
      label: 'Use the suggested profile',
      when: live && marks.profileSuggested,
      run() {
        openChange('atlas')
        void adoptProfile()
      },
    },
    {
      id: 'atlas',
      label: 'Codebase overview',
      keywords: 'atlas tables stack',
      when: hasCodebase && pageState.openId !== 'atlas',
      run: () => openChange('atlas'),
    },
  ]
}
