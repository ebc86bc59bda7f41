/** What all parts of Quillo may ask of an agent. What only connecting and running it takes stands in `src/agents/kinds/`. */
interface AgentFacts {
  /** What people call it. */
  name: string
  /** Where it keeps its own data, in the person's home. */
  folder: string
  /** Its conversations are stored where the engine can read them, go on with them, and begin new ones. */
  canBeWoken: boolean
  /** It takes comments after any tool it uses, and with its person's messages. Others take them at the end of a step alone. */
  hearsWhileWorking: boolean
  /** The tool with which it asks its person. */
  questionTool?: string
  /** Answers to what it asked with that tool reach it only in a message of their own. */
  answersAlone?: true
  /** The command with which its person approves new hooks, if it wants that. */
  approval?: string
}

const FACTS = {
  claude: {
    name: 'Claude Code',
    folder: '.claude',
    canBeWoken: true,
    hearsWhileWorking: true,
    questionTool: 'AskUserQuestion',
  },
  codex: {
    name: 'Codex',
    folder: '.codex',
    canBeWoken: true,
    hearsWhileWorking: true,
    questionTool: 'request_user_input_async',
    answersAlone: true,
    approval: '/hooks',
  },
  cursor: { name: 'Cursor', folder: '.cursor', canBeWoken: false, hearsWhileWorking: false },
} as const satisfies Record<string, AgentFacts>

type Kind = keyof typeof FACTS

/** An agent that the engine can start and resume by itself. */
export type WakeableKind = { [K in Kind]: (typeof FACTS)[K]['canBeWoken'] extends true ? K : never }[Kind]

/** The agents that Quillo can connect, in the order in which the page offers them. */
export const AGENT_KINDS = Object.keys(FACTS) as readonly Kind[]

/** Something of every agent. */
export const perAgent = <T>(of: (kind: Kind) => T): Record<Kind, T> =>
  Object.fromEntries(AGENT_KINDS.map((kind) => [kind, of(kind)])) as Record<Kind, T>

export const AGENT_FACTS: Readonly<Record<Kind, AgentFacts>> = FACTS

/** What people call them. */
export const AGENT_NAMES = perAgent((kind) => FACTS[kind].name)

export const isAgentKind = (value: unknown): value is Kind => AGENT_KINDS.some((kind) => kind === value)

/** What is known of an agent that a stored file names: nothing of one that only a newer version has. */
export const factsOf = (kind: string): Partial<AgentFacts> => (isAgentKind(kind) ? FACTS[kind] : {})

export const canBeWoken = (kind: Kind): kind is WakeableKind => factsOf(kind).canBeWoken === true

export const receivesWhileWorking = (kind: Kind): boolean => factsOf(kind).hearsWhileWorking === true
