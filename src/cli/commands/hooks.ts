import { AGENT_FACTS, AGENT_KINDS, isAgentKind } from '../../../common/agent-kinds.ts'
import { tilde } from '../../agents/connect/agent-settings.ts'
import { hookTarget, installHooks, uninstallHooks } from '../../agents/connect/connect-hooks.ts'
import { Refusal, refusing } from '../../base/refusal.ts'
import type { Args } from '../arguments/args.ts'

export async function hooks(args: Args): Promise<void> {
  const [option] = (['install', 'uninstall'] as const).filter((name) => args.flags.has(name))
  const kind = option && args.flag(option)
  if (!option || (option === 'install' && kind === undefined)) return console.log(explanation())
  if (!isAgentKind(kind)) {
    throw new Refusal(`usage: quillmap hooks --${option} <${AGENT_KINDS.join('|')}>`)
  }
  if (option === 'uninstall') {
    const { file } = await refusing(() => uninstallHooks(kind))
    return console.log(`Removed Quillo's hooks from ${file}.`)
  }
  const { file, after } = await refusing(() => installHooks(kind))
  const lines = [
    `Added Quillo hooks to ${file}.`,
    ...(after ? [after] : []),
    'The agent now shows up on its worktree, and gets your review comments while it works.',
  ]
  console.log(lines.join('\n'))
}

function explanation(): string {
  const [claude, cursor] = [hookTarget('claude'), hookTarget('cursor')]
  const install = AGENT_KINDS.map((kind) => {
    const { name, approval } = AGENT_FACTS[kind]
    const then = approval ? ` (then approve them in ${name} with ${approval})` : ''
    return `  quillmap hooks --install ${kind.padEnd(8)} adds them to ${tilde(hookTarget(kind).file)}${then}`
  })
  return `Agent hooks let Quillo see which agent session works in which worktree and hand it your review
comments: after its next tool call, with your next message to it, or right away with "Send now".

${install.join('\n')}
  quillmap hooks --uninstall <agent>   removes them again

To add them by hand, Claude Code / Codex:
${JSON.stringify({ hooks: claude.hooks }, null, 2)}
(For Codex, write "hook codex" in place of "hook claude".)

Cursor:
${JSON.stringify({ ...cursor.extra, hooks: cursor.hooks }, null, 2)}`
}
