import { type Ask, isAsk } from '../../../../common/is-ask.ts'
import { redrawPane } from '../../../core/state/redraw.ts'
import { commentById } from '../../../core/state/state.ts'
import { on } from '../../../kit/events.ts'
import { pick, put, questionAnswers, singleChoiceQuestion } from '../sending/answers.ts'
import { begunAnswers, keepAnswers } from '../sending/state.ts'
import { dismissQuestion, sendAnswer } from './answering.ts'

function findAsk(id: string): Ask | undefined {
  const comment = commentById(id)
  return comment && isAsk(comment) ? comment : undefined
}

/** Splits "c1|0|2" into the comment's id, the index of a question and that of an option. */
function place(value: string): [id: string, question: number, option: number] {
  const [id = '', question, option] = value.split('|')
  return [id, Number(question), Number(option)]
}

/** Selects an option. If there is only one choice to make, this also sends the answer. */
function pickOption(value: string): void {
  const [id, question, option] = place(value)
  const ask = findAsk(id)
  const label = ask?.source.questions[question]?.options[option]?.label
  if (!ask || label === undefined) return
  keepAnswers(id, pick(ask.source, begunAnswers(id), question, label))
  if (singleChoiceQuestion(ask.source)) void sendAnswer(id)
  else redrawPane()
}

/** Opens or closes the text field for an answer that isn't among the options. */
function toggleOwn(value: string): void {
  const [id, question] = place(value)
  const begun = begunAnswers(id)
  const open = begun.typed[question] === undefined
  keepAnswers(id, { ...begun, typed: put(begun.typed, question, open ? '' : undefined) })
  redrawPane()
  if (open) document.querySelector<HTMLElement>(`#pane [data-answer="${value}"]`)?.focus({ preventScroll: true })
}

function noteAnswer(field: HTMLTextAreaElement): void {
  const [id, question] = place(field.dataset.answer!)
  const begun = begunAnswers(id)
  keepAnswers(id, { ...begun, typed: put(begun.typed, question, field.value) })
  const ask = findAsk(id)
  const button = field.closest('.tcard')?.querySelector<HTMLButtonElement>('[data-send-answer]')
  if (ask && button) button.disabled = !questionAnswers(ask.source, begunAnswers(id)).every(Boolean)
}

/** ⌘↵ sends the answer, 1 to 9 select an option of the first question, and Escape leaves a text field. */
function takeKey(card: HTMLElement, event: KeyboardEvent): void {
  const { key, metaKey, ctrlKey, altKey, shiftKey, isComposing, target } = event
  const id = card.dataset.cid!
  const isWriting = (target as Element).matches('textarea')
  if (isComposing || event.repeat) return
  if (key === 'Enter' && (metaKey || ctrlKey)) void sendAnswer(id)
  else if (key === 'Escape' && isWriting) card.focus({ preventScroll: true })
  else if (/^[1-9]$/.test(key) && !(metaKey || ctrlKey || altKey || shiftKey || isWriting)) {
    pickOption(`${id}|0|${Number(key) - 1}`)
  } else return
  event.preventDefault()
}

export function startQuestionControls(): void {
  on('click', '[data-option]', ({ dataset }) => pickOption(dataset.option!))
  on('click', '[data-own]', ({ dataset }) => toggleOwn(dataset.own!))
  on('input', '[data-answer]', (field) => noteAnswer(field as HTMLTextAreaElement))
  on('keydown', '.tcard.asking', (card, event) => takeKey(card, event as KeyboardEvent))
  on('click', '[data-send-answer]', ({ dataset }) => void sendAnswer(dataset.sendAnswer!))
  on('click', '[data-put-away]', ({ dataset }) => void dismissQuestion(dataset.putAway!, true))
  on('click', '[data-ask-again]', ({ dataset }) => void dismissQuestion(dataset.askAgain!, false))
}
