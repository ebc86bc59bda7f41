import type { Args } from './args.ts'

interface Command {
  /** The words that choose this command. */
  words: readonly string[]
  synopsis: string
  description: string
  /** Imports the command's module only when it is chosen: agents wait for this program after every step they take. */
  run(args: Args): Promise<void>
}

/** In the order of the usage text. */
const COMMANDS: readonly Command[] = [
  {
    words: ['up', 'serve'],
    synopsis: 'quillmap up [repo...] [--open] [--agent "<cmd>"]',
    description: 'start the app; every agent session gets a tab',
    run: async (args) => (await import('./up.ts')).up(args),
  },
  {
    words: ['demo'],
    synopsis: 'quillmap demo [dir]',
    description: 'create a small sample repo with a feature branch to try Quillo on',
    run: async (args) => (await import('./demo.ts')).demo(args),
  },
  {
    words: ['profile'],
    synopsis: 'quillmap profile [repo] [--save]',
    description: 'suggest a profile from the code (--save to use it)',
    run: async (args) => (await import('./profile.ts')).profile(args),
  },
  {
    words: ['scan'],
    synopsis: 'quillmap scan [repo] [--json]',
    description: 'codebase atlas: stack, tables, conventions, rules',
    run: async (args) => (await import('./scan.ts')).printAtlas(args),
  },
  {
    words: ['analyze'],
    synopsis: 'quillmap analyze [repo] [--base <ref>]',
    description: "one diff's analysis as JSON",
    run: async (args) => (await import('./analyze.ts')).printAnalysis(args),
  },
]

/** The command that a word chooses, if any. */
export function findCommand(word: string): Command | undefined {
  return COMMANDS.find((command) => command.words.includes(word))
}

export function usageText(): string {
  const lines = COMMANDS.map(({ synopsis, description }) => `  ${synopsis}`.padEnd(53) + description)
  return ['Quillo — see what your coding agents changed', '', ...lines].join('\n')
}
