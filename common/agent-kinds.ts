/**
 * Facts about an agent that the engine, the page and the desktop app share. Code for connecting and running it is in
 * `src/agents/kinds/`.
 */
interface AgentFacts {
  name: string
  /** Its data folder, relative to the user's home. */
  folder: string
  /** Whether the engine can read, resume and start its conversations. */
  canBeWoken: boolean
  /**
   * Whether it takes comments after each tool call and with the user's messages, instead of only at the end of a step.
   */
  receivesWhileWorking: boolean
  /** The name of the tool with which it asks the user questions. */
  questionTool?: string
  /** Answers to that tool's questions must be sent in a message of their own. */
  answersAlone?: true
  /** The command with which the user approves new hooks, if the agent requires that. */
  approval?: string
}

const FACTS = {
  claude: {
    name: 'Claude Code',
    folder: '.claude',
    canBeWoken: true,
    receivesWhileWorking: true,
    questionTool: 'AskUserQuestion',
  },
  codex: {
    name: 'Codex',
    folder: '.codex',
    canBeWoken: true,
    receivesWhileWorking: true,
    questionTool: 'request_user_input_async',
    answersAlone: true,
    approval: '/hooks',
  },
  cursor: { name: 'Cursor', folder: '.cursor', canBeWoken: false, receivesWhileWorking: false },
} as const satisfies Record<string, AgentFacts>

type Kind = keyof typeof FACTS

/** An agent that the engine can start and resume. */
export type WakeableKind = { [K in Kind]: (typeof FACTS)[K]['canBeWoken'] extends true ? K : never }[Kind]

/** All supported agents, in the order in which the page lists them. */
export const AGENT_KINDS = Object.keys(FACTS) as readonly Kind[]

/** Creates a record with one value for each agent. */
export const perAgent = <T>(of: (kind: Kind) => T): Record<Kind, T> =>
  Object.fromEntries(AGENT_KINDS.map((kind) => [kind, of(kind)])) as Record<Kind, T>

export const AGENT_FACTS: Readonly<Record<Kind, AgentFacts>> = FACTS

export const AGENT_NAMES = perAgent((kind) => FACTS[kind].name)

export const isAgentKind = (value: unknown): value is Kind => AGENT_KINDS.some((kind) => kind === value)

/** Returns the facts about an agent named in a stored file, or `{}` if only a newer version supports it. */
export const factsOf = (kind: string): Partial<AgentFacts> => (isAgentKind(kind) ? FACTS[kind] : {})

export const canBeWoken = (kind: Kind): kind is WakeableKind => factsOf(kind).canBeWoken === true

export const receivesWhileWorking = (kind: Kind): boolean => factsOf(kind).receivesWhileWorking === true
