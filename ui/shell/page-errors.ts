import { desktop } from '../core/state/state.ts'

const AGAIN_AFTER = 60_000

/** When each error was last reported, by its text. */
const reported = new Map<string, number>()

/** Has the desktop app note the page's errors in its log. A browser has its own. */
export function startPageErrors(): void {
  addEventListener('error', ({ message, filename, lineno, error }) => {
    const stack = error instanceof Error && error.stack ? `\n${error.stack}` : ''
    reportPageError(`${message} at ${filename}:${lineno}${stack}`)
  })
  addEventListener('unhandledrejection', ({ reason }) => {
    reportPageError(`unhandled: ${reason instanceof Error ? reason.stack || reason.message : String(reason)}`)
  })
}

/** The same error is told at most once a minute. */
function reportPageError(text: string): void {
  const now = Date.now()
  if (now - (reported.get(text) ?? Number.NEGATIVE_INFINITY) < AGAIN_AFTER) return
  reported.set(text, now)
  desktop?.pageError?.(text)
}
