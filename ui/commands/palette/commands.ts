import { openAiSheet } from '../../aids/ai-source/ai-sheet.ts'
import { setAiOn, useHostedAi } from '../../aids/ai-source/ai-source.ts'
import { openSettings } from '../../aids/settings/settings.ts'
import { openSetup } from '../../aids/setup/setup-sheet.ts'
import { toggleStripFold } from '../../aids/story/strip.ts'
import { markNextStepRisk, toggleStepChecks } from '../../aids/verdicts/risk-actions.ts'
import { changeOpen, currentChange, currentRepo } from '../../core/change/changes.ts'
import { postJson } from '../../core/engine/requests.ts'
import { rescan } from '../../core/engine/rescan.ts'
import { stepCheckRisks, stepRisks } from '../../core/risk-model.ts'
import { shortcutKeys } from '../../core/shortcuts.ts'
import { aidsState } from '../../core/state/aids-state.ts'
import { changedOnly, minimapOn, wideMode } from '../../core/state/review-state.ts'
import {
  archivedChanges,
  exportedPage,
  hasCodebase,
  listFlags,
  marks,
  pageState,
  projectState,
  type Theme,
  themeState,
} from '../../core/state/state.ts'
import { setTheme } from '../../core/theme.ts'
import { capitalize, fileName, folderName } from '../../kit/pieces/text.ts'
import { copyText, toast } from '../../kit/toast.ts'
import { mapControls } from '../../review/map/drawing/view.tsx'
import { toggleMinimap } from '../../review/map/tools.ts'
import { toggleWide } from '../../review/map/wide.ts'
import { fetchMain } from '../../shell/changes/fetch-main.ts'
import { openReviewForm } from '../../shell/changes/review-form.ts'
import { adoptProfile } from '../../shell/codebase/start.ts'
import { toggleChangedOnly } from '../../shell/files/start.ts'
import { copyFilePath, refreshChange, requestOpenInEditor } from '../../shell/header/change-actions.ts'
import { layoutPrefs } from '../../shell/layout/prefs.ts'
import { togglePanel, toggleSidebar } from '../../shell/layout/start.ts'
import { archiveChanges, restoreChanges } from '../../shell/open/bookkeeping.ts'
import { mapShown } from '../../shell/open/map-shown.ts'
import { openChange } from '../../shell/open/open-change.ts'
import { selectedFile } from '../../shell/open/selected-file.ts'
import { pickProject } from '../../shell/project/start.ts'
import { toggleKeySheet } from '../keys/start.ts'
import type { Command } from './command.ts'
import { reviewCommands } from './review-commands.ts'

export interface PaletteCommand extends Command {
  group: string
}

/** The commands that make sense at the moment, in the order of their table. */
export function paletteCommands(): PaletteCommand[] {
  const groups = {
    Review: reviewCommands(),
    Walkthrough: walkthroughCommands(),
    View: viewCommands(),
    Change: changeCommands(),
    Project: projectCommands(),
    App: appCommands(),
  }
  return Object.entries(groups).flatMap(([group, commands]) =>
    commands.filter(({ when = true }) => when).map((command) => ({ ...command, group })),
  )
}

function walkthroughCommands(): Command[] {
  return [
    {
      id: 'tourCheck',
      label: 'Open or fold what to check',
      key: shortcutKeys('tourCheck'),
      keywords: 'risk worth checking details',
      when: stepCheckRisks().length > 0,
      run: () => toggleStepChecks(),
    },
    {
      id: 'tourMark',
      label: 'Mark checked',
      keywords: 'risk worth checking before merge',
      when: stepRisks().length > 0,
      run: () => markNextStepRisk(),
    },
  ]
}

function viewCommands(): Command[] {
  const open = changeOpen()
  const { navCollapsed, sideCollapsed } = layoutPrefs
  const hasUnchanged = () => pageState.A!.nodes.some((node) => node.type === 'file' && node.status === 'context')
  return [
    {
      id: 'wide',
      label: wideMode.on ? 'Exit full screen' : 'Full screen',
      key: shortcutKeys('wide'),
      when: open,
      run: () => toggleWide(),
    },
    {
      id: 'sidebar',
      label: navCollapsed ? 'Show sidebar' : 'Hide sidebar',
      key: shortcutKeys('sidebar'),
      run: toggleSidebar,
    },
    {
      id: 'panel',
      label: sideCollapsed ? 'Show panel' : 'Hide panel',
      key: shortcutKeys('panelToggle'),
      when: open,
      run: togglePanel,
    },
    {
      id: 'changedOnly',
      label: changedOnly.on ? 'Show unchanged files on the map' : 'Changed files only, in the map',
      key: shortcutKeys('pass'),
      when: open && hasUnchanged(),
      run: () => toggleChangedOnly(),
    },
    {
      id: 'minimap',
      label: minimapOn.on ? 'Hide minimap' : 'Show minimap',
      key: shortcutKeys('minimap'),
      when: mapShown(),
      run: () => toggleMinimap(),
    },
    {
      id: 'fit',
      label: 'Fit the map',
      key: shortcutKeys('fit'),
      when: mapShown(),
      run: () => mapControls.fit(),
    },
    {
      id: 'reset',
      label: 'Reset map layout',
      when: mapShown(),
      run() {
        mapControls.resetLayout()
        toast('Layout reset')
      },
    },
    {
      id: 'strip',
      label: aidsState.stripCollapsed ? 'Expand the strip' : 'Collapse the strip',
      key: shortcutKeys('fold'),
      when: open,
      run: () => toggleStripFold(),
    },
    ...(['system', 'dark', 'light'] satisfies Theme[]).map((theme) => ({
      id: `theme-${theme}`,
      label: `Theme: ${capitalize(theme)}`,
      keywords: 'appearance color',
      when: themeState.theme !== theme,
      run: () => setTheme(theme),
    })),
  ]
}

function changeCommands(): Command[] {
  const change = currentChange()
  const open = changeOpen()
  const live = !exportedPage
  const file = selectedFile()
  const isArchived = change !== undefined && archivedChanges.has(change.id)
  return [
    {
      id: 'editor',
      label: file ? `Open ${fileName(file)} in editor` : 'Open the worktree in editor',
      key: shortcutKeys('editor'),
      when: open && live,
      run: requestOpenInEditor,
    },
    {
      id: 'openPr',
      label: `Open PR #${change?.pr?.number} on GitHub`,
      when: Boolean(change?.pr),
      run: () => void window.open(change!.pr!.url, '_blank', 'noopener,noreferrer'),
    },
    {
      id: 'copyBranch',
      label: 'Copy branch name',
      when: change !== undefined,
      run: () => void copyText(change!.branch, 'Branch name copied'),
    },
    {
      id: 'copyPath',
      label: 'Copy file path',
      key: shortcutKeys('copyPath'),
      when: file !== undefined,
      run: copyFilePath,
    },
    {
      id: 'refresh',
      label: 'Refresh this change',
      key: shortcutKeys('refresh'),
      when: open && live,
      run: refreshChange,
    },
    {
      id: 'archive',
      label: isArchived ? 'Restore this change' : 'Archive this change',
      when: change !== undefined && !change.review && live,
      run: () => (isArchived ? restoreChanges : archiveChanges)([change!.id]),
    },
  ]
}

function projectCommands(): Command[] {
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
      when: hasCodebase && pageState.cur !== 'atlas',
      run: () => openChange('atlas'),
    },
  ]
}

/** The click that chose the command must be over, or it would close the popover. */
const FEEDBACK_AFTER_MS = 80

function appCommands(): Command[] {
  const live = !exportedPage
  const { feedback, accountGate } = pageState
  const { aiDisabled, hostedAi } = aidsState
  return [
    {
      id: 'feedback',
      label: 'Send feedback',
      key: shortcutKeys('feedback'),
      keywords: 'bug idea beta report',
      when: feedback !== null,
      run: () => void setTimeout(() => feedback!.open('palette'), FEEDBACK_AFTER_MS),
    },
    { id: 'keys', label: 'Keyboard shortcuts', key: shortcutKeys('keys'), run: () => toggleKeySheet(true) },
    {
      id: 'settings',
      label: 'Settings',
      key: shortcutKeys('settings'),
      when: live,
      run: () => openSettings(),
    },
    {
      id: 'settingsAgents',
      label: 'Agents settings',
      keywords: 'hooks connect codex claude cursor',
      when: live,
      run: () => openSettings('agents'),
    },
    {
      id: 'settingsAi',
      label: 'AI summaries settings',
      keywords: 'ai model local',
      when: live,
      run: () => openSettings('ai'),
    },
    {
      id: 'aiLocal',
      label: 'Summaries: use a model on this Mac',
      keywords: 'local ollama lm studio ai model offline private',
      when: live,
      run: () => openAiSheet('local'),
    },
    {
      id: 'aiHosted',
      label: 'Summaries: use Quillo AI',
      keywords: 'cloud ai model openrouter',
      when: live && hostedAi,
      run: () => void useHostedAi(),
    },
    {
      id: 'aiSwitch',
      label: aiDisabled ? 'Turn Quillo AI on' : 'Turn Quillo AI off',
      keywords: 'ai off disable privacy openrouter summaries',
      when: live,
      run: () => void switchAi(aiDisabled),
    },
    {
      id: 'setup',
      label: 'Run setup again',
      keywords: 'onboarding hooks agents',
      when: live,
      run: () => openSetup('project'),
    },
    { id: 'signout', label: 'Sign out of Quillo', when: accountGate?.isRequired() === true, run: () => void signOut() },
  ]
}

async function switchAi(on: boolean): Promise<void> {
  if (await setAiOn(on)) toast(on ? 'Quillo AI is on' : 'Quillo AI is off')
}

async function signOut(): Promise<void> {
  const { error } = await postJson('/api/account/signout')
  if (error) toast(error)
  pageState.accountGate?.check()
}
