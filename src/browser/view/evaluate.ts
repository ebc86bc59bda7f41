import type { Connection } from './connection.ts'

interface Tab extends Pick<Connection, 'call'> {
  isolated(): Promise<number>
}

/** Returns the code that calls a function in a page. The arguments are sent as JSON. */
export const callText = <Given extends unknown[]>(run: (...given: Given) => unknown, ...given: Given): string =>
  `(${run})(${given.map((value) => JSON.stringify(value)).join()})`

/** Runs a function in the page, isolated from its scripts. Returns undefined if it fails. */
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
