import { AGENT_KINDS } from '../../common/agent-kinds.ts'
import { Refusal } from '../base/refusal.ts'
import type { Args, OptionName } from './arguments/args.ts'

interface Command {
  words: readonly string[]
  /** Commands without a synopsis aren't listed: those that only agents' hooks run, and `version`. */
  synopsis?: string
  description?: string
  notes?: readonly string[]
  /** All but `--port`, which every command accepts. Agents' hooks may come from another version, so they accept any. */
  options?: readonly OptionName[] | 'any'
  /** Imports the command's module only when needed, since agents wait for this program after every step. */
  run(args: Args): Promise<void>
}

/** Columns of a terminal. */
const WIDTH = 80

/** Some agents also name the file, as they do with `share`, although the comment has one. */
const ANSWER_OPTIONS = ['note', 'image', 'file'] as const

/** In the order of the usage text. */
const COMMANDS: readonly Command[] = [
  {
    words: ['up', 'serve'],
    synopsis: 'quillmap up [repo...] [--open] [--agent "<cmd>"]',
    description: 'start the app; every agent session gets a tab',
    options: ['open', 'agent'],
    run: async (args) => (await import('./commands/up.ts')).up(args),
  },
  {
    words: ['add'],
    synopsis: 'quillmap add <repo>',
    description: 'watch another repo (only added repos are watched)',
    run: async (args) => (await import('./commands/add.ts')).add(args),
  },
  {
    words: ['review'],
    synopsis: 'quillmap review <branch|#PR|PR URL> [repo]',
    description: "review someone's branch or PR (checked out separately)",
    run: async (args) => (await import('./commands/review.ts')).review(args),
  },
  {
    words: ['hooks'],
    synopsis: `quillmap hooks [--install|--uninstall ${AGENT_KINDS.join('|')}]`,
    description: 'connect agents so they get your review comments',
    options: ['install', 'uninstall'],
    run: async (args) => (await import('./commands/hooks.ts')).hooks(args),
  },
  {
    words: ['hook'],
    options: 'any',
    run: async (args) => (await import('./commands/hook.ts')).hook(args),
  },
  {
    words: ['service'],
    synopsis: 'quillmap service [install|uninstall|status]',
    description: 'keep Quillo running in the background (starts at login)',
    run: async (args) => (await import('./commands/service.ts')).service(args),
  },
  {
    words: ['notify'],
    synopsis: 'quillmap notify [--agent codex]',
    description: 'what the hooks run (pings the app, never blocks)',
    options: 'any',
    run: async (args) => (await import('./commands/notify.ts')).notify(args),
  },
  {
    words: ['diagnostics'],
    synopsis: 'quillmap diagnostics [dir]',
    description: 'save recent logs to send when something goes wrong',
    run: async (args) => (await import('./commands/diagnostics.ts')).diagnostics(args),
  },
  {
    words: ['demo'],
    synopsis: 'quillmap demo [dir]',
    description: 'create a small sample repo with a feature branch to try Quillo on',
    run: async (args) => (await import('./commands/demo.ts')).demo(args),
  },
  {
    words: ['profile'],
    synopsis: 'quillmap profile [repo] [--save]',
    description: 'suggest a profile from the code (--save to use it)',
    options: ['save'],
    run: async (args) => (await import('./commands/profile.ts')).profile(args),
  },
  {
    words: ['scan'],
    synopsis: 'quillmap scan [repo] [--json]',
    description: 'codebase atlas: stack, tables, conventions, rules',
    options: ['json', 'force'],
    run: async (args) => (await import('./commands/scan.ts')).printAtlas(args),
  },
  {
    words: ['analyze'],
    synopsis: 'quillmap analyze [repo] [--base <ref>]',
    description: "one diff's analysis as JSON",
    options: ['base'],
    run: async (args) => (await import('./commands/analyze.ts')).printAnalysis(args),
  },
  {
    words: ['export'],
    synopsis: 'quillmap export [repo] --out review.html [--workspace]',
    description: 'static, shareable snapshot',
    options: ['out', 'base', 'fragment', 'workspace', 'agents'],
    run: async (args) => (await import('./commands/export.ts')).exportPage(args),
  },
  {
    words: ['comments'],
    synopsis: 'quillmap comments [repo]',
    description: 'open review comments as an agent prompt',
    run: async (args) => (await import('./commands/comments.ts')).printComments(args),
  },
  {
    words: ['resolve'],
    synopsis: 'quillmap resolve <id> [repo] [--note "..."]',
    description: 'mark a comment handled (agents run this)',
    options: ANSWER_OPTIONS,
    run: async (args) => (await import('./commands/comments.ts')).resolve(args),
  },
  {
    words: ['reply'],
    synopsis: 'quillmap reply <id> [repo] --note "..."',
    description: 'answer a comment and leave it open (agents run this)',
    options: ANSWER_OPTIONS,
    run: async (args) => (await import('./commands/comments.ts')).reply(args),
  },
  {
    words: ['share'],
    synopsis: 'quillmap share [repo] --note "..." [--image p]',
    description: 'show the reviewer something, e.g. a screenshot (agents run this)',
    notes: [
      'reply, resolve and share take --image path[::caption], repeatable, png/jpg/webp/gif up to 20MB or mp4/webm/mov up to 300MB;',
      'a video path written in --note is attached too',
    ],
    options: ['note', 'file', 'image'],
    run: async (args) => (await import('./commands/comments.ts')).share(args),
  },
  {
    words: ['ask'],
    synopsis: 'quillmap ask [repo] --question "..." --option "A" --option "B[::what it means]" [--multi]',
    description: 'ask the reviewer to choose; repeat --question for more (agents run this)',
    options: ['question', 'option', 'header', 'multi'],
    run: async (args) => (await import('./commands/comments.ts')).ask(args),
  },
  {
    words: ['open'],
    synopsis: 'quillmap open <url> [repo]',
    description: 'open a page in the Quillo browser, shown on this worktree (agents run this)',
    run: async (args) => (await import('./commands/open.ts')).open(args),
  },
  {
    words: ['account'],
    synopsis: 'quillmap account',
    description: "who's signed in on this machine",
    run: async () => (await import('./commands/account.ts')).account(),
  },
  {
    words: ['version'],
    options: 'any',
    run: async () => console.log((await import('../account/usage/app-info.ts')).appInfo().version),
  },
]

export function findCommand(word: string): Command | undefined {
  return COMMANDS.find((command) => command.words.includes(word))
}

/** Throws `Refusal` if an option doesn't belong to the command, such as a misspelt one, or if a note is missing. */
export function checkOptions(
  { words, synopsis, options = [] }: Command,
  { options: given, flags }: Pick<Args, 'options' | 'flags'>,
): void {
  if (options === 'any') return
  // Check this first: the text of a note may look like an unknown option.
  if (options.includes('note') && flags.get('note') === true) {
    throw new Refusal('--note needs a text. Write --note="…" if it begins with "--".')
  }
  const known = ['port', ...options].map((name) => `--${name}`)
  const odd = given.find((option) => !known.includes(option))
  if (odd) throw new Refusal(`\`quillmap ${words[0]}\` has no option ${odd}. Usage: ${synopsis}`)
}

export function usageText(): string {
  return ['Quillo — see what your coding agents changed', '', ...COMMANDS.flatMap(usageLines)].join('\n')
}

function usageLines({ synopsis, description, notes = [] }: Command): string[] {
  if (!synopsis) return []
  // Keep options together with their values.
  const head = wrapped(synopsis.split(/ (?=\[|--)/), 2)
  return [head, ...[description!, ...notes].map((text) => wrapped(text.split(' '), 6))]
}

/** Joins words to lines that fit in a terminal. Continuation lines are indented further. */
function wrapped(words: readonly string[], indent: number): string {
  const lines = ['']
  for (const word of words) {
    const line = lines.at(-1)!
    const next = line ? `${line} ${word}` : word
    const left = WIDTH - indent - (lines.length > 1 ? 2 : 0)
    if (line && next.length > left) lines.push(word)
    else lines[lines.length - 1] = next
  }
  return lines.map((line, at) => ' '.repeat(indent + (at > 0 ? 2 : 0)) + line).join('\n')
}
