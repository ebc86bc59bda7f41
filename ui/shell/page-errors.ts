import { desktop } from '../core/state/state.ts'

const AGAIN_AFTER = 60_000

/** When each error was last reported, by its text. */
const reported = new Map<string, number>()

/** Writes the page's errors to the desktop app's log. Browsers have their own console. */
export function startPageErrors(): void {
  addEventListener('error', ({ message, filename, lineno, error }) => {
    const stack = error instanceof Error && error.stack ? `\n${error.stack}` : ''
    reportPageError(`${message} at ${filename}:${lineno}${stack}`)
  })
  addEventListener('unhandledrejection', ({ reason }) => {
    reportPageError(`unhandled: ${reason instanceof Error ? reason.stack || reason.message : String(reason)}`)
  })
}

/** Reports the same error at most once a minute. */
function reportPageError(text: string): void {
  const now = Date.now()
  if (now - (reported.get(text) ?? Number.NEGATIVE_INFINITY) < AGAIN_AFTER) return
  reported.set(text, now)
  desktop?.pageError?.(text)
}
