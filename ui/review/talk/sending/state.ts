import { perChange } from '../../../core/state/per-change.ts'
import { pageState } from '../../../core/state/state.ts'
import { readJson, writeJson } from '../../../core/state/storage.ts'
import { type Begun, NOTHING_BEGUN } from './answers.ts'

/** The recipients that the user has chosen. Empty for the default. */
interface Choice {
  /** The recipient in the composer. */
  sendTo: string
  agentTabTo: string
}

const choices = new Map<string | null, Choice>()

export function choice(): Choice {
  let own = choices.get(pageState.openId)
  if (!own) {
    own = { sendTo: '', agentTabTo: '' }
    choices.set(pageState.openId, own)
  }
  return own
}

/** Called when another change has started in the worktree, most likely by another agent. */
export const forgetChoice = (changeId: string): void => void choices.delete(changeId)

/** Comments are identified by their ids. */
export const threadsState = perChange(() => ({
  /** The comment that the user is replying to. */
  replying: null as string | null,
  /** The comment whose menu is open, and whether the menu asks for confirmation to delete it. */
  cardMenu: null as string | null,
  confirmDelete: false,
}))

/** Parts that the user has opened, as long as the page is open. */
export const openParts = {
  /** Comments that are shown completely although they are done. */
  threads: new Set<string>(),
  /** Comments that show their earlier replies. */
  turns: new Set<string>(),
  /** Progress texts of agents, by the comment's id, `|` and the time of the previous reply. */
  progress: new Set<string>(),
  /** Lists of changed files, by the comment's id, `|` and the time of the answer. */
  changeLists: new Set<string>(),
}

/** Unsent answers to questions and the id of their change, by the comment's id. */
const begun = new Map<string, Begun & { change: string | null }>()

export const begunAnswers = (id: string) => begun.get(id) ?? NOTHING_BEGUN

/** Undefined deletes them. */
export function keepAnswers(id: string, answers: Begun | undefined): void {
  if (answers) begun.set(id, { ...answers, change: pageState.openId })
  else begun.delete(id)
}

/** Returns the user's own texts in unsent answers, for one change or for all. */
export function unsentAnswers(changeId?: string): string[] {
  const own = [...begun.values()].filter((answers) => !changeId || answers.change === changeId)
  return own.flatMap(({ typed }) => typed.filter((text) => text?.trim()) as string[])
}

export const inProgress = {
  /** Text fields whose text is being sent, so that it isn't sent twice. */
  boxes: new Set<string>(),
  /** The key of the agent that is being sent its waiting comments. Only one at a time. */
  sendingTo: '',
}

const SEND_OK = 'quillmap-send-ok'
const MOST_KEYS = 50

/** Conversations of agents that may be woken without asking each time. */
export const sendOk = {
  has: (key: string) => readJson<string[]>(SEND_OK, []).includes(key),
  add(key: string) {
    const others = readJson<string[]>(SEND_OK, []).filter((other) => other !== key)
    writeJson(SEND_OK, [...others, key].slice(-MOST_KEYS))
  },
}
