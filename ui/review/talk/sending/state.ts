import { perChange } from '../../../core/state/per-change.ts'
import { pageState } from '../../../core/state/state.ts'
import { readJson, writeJson } from '../../../core/state/storage.ts'
import { type Begun, NOTHING_BEGUN } from './answers.ts'

/** Whom the person chose to write to; empty for whoever comes. */
interface Choice {
  /** With the composer. */
  sendTo: string
  /** In the Agent tab. */
  agentTabTo: string
}

const choices = new Map<string | null, Choice>()

/** The choice for the open change. */
export function choice(): Choice {
  let own = choices.get(pageState.openId)
  if (!own) {
    own = { sendTo: '', agentTabTo: '' }
    choices.set(pageState.openId, own)
  }
  return own
}

/** Which conversations are open. Comments go by their ids. */
export const threadsState = perChange(() => ({
  /** The one that the person writes a reply to. */
  replying: null as string | null,
  /** The one whose menu is open, and whether that asks if it should be deleted. */
  cardMenu: null as string | null,
  confirmDelete: false,
}))

/** What the person has unfolded, for as long as the page lives. */
export const openParts = {
  /** Conversations that are shown whole although they are done. */
  threads: new Set<string>(),
  /** Those that show their earlier turns. */
  turns: new Set<string>(),
  /** What an agent said while it worked, by the comment's id, "|" and the time of the turn before it. */
  progress: new Set<string>(),
  /** Lists of changed files, by the comment's id, "|" and the time of the answer. */
  changeLists: new Set<string>(),
}

/** Answers that the person has begun and not sent, by the question's comment, with the change that it belongs to. */
const begun = new Map<string, Begun & { change: string | null }>()

/** What the person has chosen and written for a question so far. */
export const begunAnswers = (id: string) => begun.get(id) ?? NOTHING_BEGUN

/** Keeps that; undefined forgets it. */
export function keepAnswers(id: string, answers: Begun | undefined): void {
  if (answers) begun.set(id, { ...answers, change: pageState.openId })
  else begun.delete(id)
}

/** What was written in them in the person's own words: for one change, or for all. */
export function unsentAnswers(changeId?: string): string[] {
  const own = [...begun.values()].filter((answers) => !changeId || answers.change === changeId)
  return own.flatMap(({ typed }) => typed.filter((text) => text?.trim()) as string[])
}

/** What is on its way to the engine. */
export const underWay = {
  /** Boxes whose text was sent and not yet answered: it would be sent twice. */
  boxes: new Set<string>(),
  /** The agent that is being sent what waits for it. One at a time. */
  sendingTo: '',
}

const SEND_OK = 'quillmap-send-ok'
const MOST_KEYS = 50

/** Agents' conversations that may be woken without asking each time. */
export const sendOk = {
  has: (key: string) => readJson<string[]>(SEND_OK, []).includes(key),
  add(key: string) {
    const others = readJson<string[]>(SEND_OK, []).filter((other) => other !== key)
    writeJson(SEND_OK, [...others, key].slice(-MOST_KEYS))
  },
}
