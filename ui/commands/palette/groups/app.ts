import { engineUrl } from '../../../../common/engine-api.ts'
import { openAiSheet } from '../../../aids/ai-source/ai-sheet.ts'
import { setAiOn, useHostedAi } from '../../../aids/ai-source/ai-source.ts'
import { openSettings } from '../../../aids/settings/settings.ts'
import { openSetup } from '../../../aids/setup/setup-sheet.ts'
import { postJson } from '../../../core/engine/requests.ts'
import { shortcutKeys } from '../../../core/shortcuts.ts'
import { aidsState } from '../../../core/state/aids-state.ts'
import { exportedPage, pageState } from '../../../core/state/state.ts'
import { thisMachine } from '../../../kit/pieces/keys.ts'
import { toast } from '../../../kit/toast.ts'
import { toggleKeySheet } from '../../keys/start.ts'
import type { Command } from './command.ts'

export function appCommands(): Command[] {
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
      run: () => feedback!.open('palette'),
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
      label: `Summaries: use a model on ${thisMachine()}`,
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
  const { error } = await postJson(engineUrl('POST /api/account/signout'))
  if (error) toast(error)
  pageState.accountGate?.check()
}
