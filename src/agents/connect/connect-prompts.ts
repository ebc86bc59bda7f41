import { AGENT_NAMES } from '../../../common/agent-kinds.ts'
import type { AgentKind } from '../../../common/records/agents.ts'
import { AGENTS } from '../kinds/agents.ts'
import { settingsText, tilde } from './agent-settings.ts'
import { previewBrowser } from './connect-browser.ts'
import { hookTarget } from './connect-hooks.ts'

// Prompts for users who want an agent to do the connecting.

const SHOW_HOOKS = 'Then show me the final file.'
const USE_BROWSER =
  'From then on, when you test something in a browser, use the quillmap-browser tools rather than a built-in browser, so the reviewer can watch in Quillo.'

export const hooksPrompt = (kind: AgentKind): string => `${hooksStep(kind)}\n\n${SHOW_HOOKS}`

export const browserPrompt = (kind: AgentKind, port: number): string => `${browserStep(kind, port)}\n\n${USE_BROWSER}`

const THIS_MACHINE = process.platform === 'darwin' ? 'this Mac' : 'this computer'

/**
 * Tells one agent to add our hooks to the agents in `hooks`, and the browser tool to those in `browser`. Everything
 * else that the agents in `found` can have is listed as connected.
 */
export function setupPrompt(
  hooks: readonly AgentKind[],
  browser: readonly AgentKind[],
  port: number,
  found: readonly AgentKind[],
): string {
  const steps = [
    ...hooks.map((kind) => [`${AGENT_NAMES[kind]}: hooks`, hooksStep(kind)]),
    ...browser.map((kind) => [`${AGENT_NAMES[kind]}: browser`, browserStep(kind, port)]),
  ]
  const done = found.flatMap((kind) => [
    ...(hooks.includes(kind) ? [] : [`${AGENT_NAMES[kind]} hooks`]),
    ...(browser.includes(kind) ? [] : [`${AGENT_NAMES[kind]} browser`]),
  ])
  return [
    `Please set up Quillo, the code-review app on ${THIS_MACHINE}, for my coding agents. Do each step below in order. Keep every setting already in each file; only add or replace the Quillo entries.`,
    ...(done.length > 0 ? [`Already connected, so leave these as they are: ${done.join(', ')}.`] : []),
    ...steps.flatMap(([title, text], at) => [`## ${at + 1}. ${title}`, text]),
    'When you have finished, list each file you changed, and remind me to restart those agents so they load the changes.',
  ].join('\n\n')
}

function hooksStep(kind: AgentKind): string {
  const { file, hooks, extra, after } = hookTarget(kind)
  const version = extra ? ', and keep "version": 1 at the top' : ''
  return [
    `Please connect ${AGENT_NAMES[kind]} to Quillo by adding its hooks to ${tilde(file)}.`,
    `Merge the hooks below into that file's "hooks" object${version}. Keep every setting and hook already there. If an event already has an entry that runs \`hook ${kind}\` from Quillo, replace it rather than adding a second one. Create the file if it doesn't exist, and keep it valid JSON.`,
    fenced('json', settingsText({ ...extra, hooks })),
    ...(after ? [after] : []),
  ].join('\n\n')
}

function browserStep(kind: AgentKind, port: number): string {
  const { file, lines } = previewBrowser(kind, port)
  const { written } = AGENTS[kind].browser
  const how =
    written === 'by command'
      ? ['Run this once:', ...lines.map((line) => `    ${line}`)]
      : [
          `Add it to ${file}, keeping everything already there and replacing any earlier "quillmap-browser" entry:`,
          fenced(written, lines.join('\n')),
        ]
  return [
    `Please give ${AGENT_NAMES[kind]} Quillo's browser: an MCP server named "quillmap-browser" that runs Playwright's MCP server against the window-less browser Quillo keeps on ${THIS_MACHINE} (port ${port}).`,
    ...how,
  ].join('\n\n')
}

const fenced = (language: string, text: string) => `\`\`\`${language}\n${text}\n\`\`\``
