/** Error messages for failed responses. The first match counts. `HOSTED` is only for the hosted service. */
const HOSTED: readonly Row[] = [
  [({ status }) => status === 401, 'Your Quillo sign-in expired. Sign in again'],
  [({ status }) => [402, 502, 503].includes(status), 'Quillo’s AI is unavailable right now; try again in a minute'],
  [({ status }) => status === 429, 'Quillo’s AI is busy; try again in a minute'],
]
const ANY: readonly Row[] = [
  [
    ({ status, message }) =>
      status === 401 || status === 403 || /user not found|invalid api key|no auth/i.test(message),
    'OpenRouter rejected the key',
  ],
  [
    ({ status, message }) => status === 402 && /key's total limit|key limit/i.test(message),
    'This OpenRouter key reached its spending limit',
  ],
  [
    ({ status, message }) => status === 402 || /insufficient credits|more credits/i.test(message),
    'OpenRouter is out of credits',
  ],
  [({ status }) => status === 429, 'OpenRouter is rate-limiting requests; try again in a minute'],
  [({ status, message }) => status === 404 && /model/i.test(message), "OpenRouter doesn't offer that model"],
]

type Row = [fits: (answer: { status: number; message: string }) => boolean, sentence: string]

/** Returns a message for the user about a failed response. */
export function openrouterError(status: number, message: string, isHosted: boolean): string {
  const answer = { status, message }
  const rows = isHosted ? [...HOSTED, ...ANY] : ANY
  // The service's own message already explains which models it rejects.
  if (isHosted && status === 400 && message.includes("Quillo doesn't use")) return message.replace(/\.$/, '')
  const [, sentence] = rows.find(([fits]) => fits(answer)) ?? []
  return sentence ?? `OpenRouter: ${(message || `error ${status}`).slice(0, 120)}`
}
