import { AGENT_KINDS, isAgentKind } from '../../../common/agent-kinds.ts'
import { runHook } from '../../agents/hook.ts'
import { Refusal } from '../../base/refusal.ts'
import type { Args } from '../arguments/args.ts'

export async function hook({ rest: [kind] }: Args): Promise<void> {
  if (!isAgentKind(kind)) {
    throw new Refusal(`usage: quillmap hook <${AGENT_KINDS.join('|')}>  (run by agent hooks; reads the event on stdin)`)
  }
  await runHook(kind)
}
