import type { Connection } from './connection.ts'

/** What a tab's session offers for it. */
interface Tab extends Pick<Connection, 'call'> {
  isolated(): Promise<number>
}

/** The call of a function that is written here and runs in a page: its text, with what it is given as JSON. */
export const callText = <Given extends unknown[]>(run: (...given: Given) => unknown, ...given: Given): string =>
  `(${run})(${given.map((value) => JSON.stringify(value)).join()})`

/** Runs a function where it sees the page's document, out of the reach of the page's scripts; undefined when it fails. */
export async function evaluate<Given extends unknown[], Result>(
  tab: Tab,
  run: (...given: Given) => Result,
  ...given: Given
): Promise<Awaited<Result> | undefined> {
  const contextId = await tab.isolated()
  const expression = callText(run, ...given)
  const answer =
    contextId &&
    (await tab.call('Runtime.evaluate', { expression, contextId, returnByValue: true, awaitPromise: true }))
  return answer && !answer.exceptionDetails ? answer.result.value : undefined
}
