import { markNextStepRisk, toggleStepChecks } from '../../../aids/verdicts/risk-actions.ts'
import { stepCheckRisks, stepRisks } from '../../../core/risk-model.ts'
import { shortcutKeys } from '../../../core/shortcuts.ts'
import type { Command } from './command.ts'

/** Commands for the risks at a step of the open walkthrough. */
export function walkthroughCommands(): Command[] {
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
