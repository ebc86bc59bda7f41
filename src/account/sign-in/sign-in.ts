import { asObject, asText } from '../../../common/json-values.ts'
import { AccountError } from './account-error.ts'
import { type Backend, type BackendAnswer, callBackend, unreachable } from './backend.ts'
import type { TokenStore } from './token-store.ts'

// Renew access tokens this long before they expire, or one could expire during a request.
const SPARE_MS = 60_000

const isRefusal = ({ status }: BackendAnswer) => status >= 400 && status < 500 && status !== 429

export interface SignInOptions {
  backend: Backend
  store: TokenStore
  now: () => number
  /** Called when the backend has ended the session: it was revoked, has expired, or was ended elsewhere. */
  onRefused: () => void
}

/** The session of this machine: a refresh token in the store, and the latest access token in memory. */
export class SignIn {
  readonly #options: SignInOptions
  #turn = 0
  #access: { token: string; expiresAt: number } | null = null
  /** Shared by all callers, since the backend accepts a refresh token only once. */
  #refreshing: Promise<string | null> | null = null

  constructor(options: SignInOptions) {
    this.#options = options
  }

  /** Grows with every sign-in and sign-out, so that callers can detect outdated responses. */
  get turn(): number {
    return this.#turn
  }

  /** Returns a valid access token, or null if no one is signed in. */
  async token(): Promise<string | null> {
    if (this.#access && this.#access.expiresAt - this.#options.now() > SPARE_MS) return this.#access.token
    this.#refreshing ??= this.#refresh().finally(() => {
      this.#refreshing = null
    })
    return this.#refreshing
  }

  /** Returns a new access token, for when the backend has rejected one that still looks valid. */
  renew(): Promise<string | null> {
    this.#access = null
    return this.token()
  }

  /** Stores the session after a sign-in. */
  async begin(answer: unknown): Promise<void> {
    const session = sessionOf(answer)
    this.#turn++
    await this.#keep(session)
  }

  /** Deletes the session, and returns the access token that was in use. */
  async end(): Promise<string | undefined> {
    const token = this.#access?.token
    this.#turn++
    this.#access = null
    await this.#options.store.clear()
    return token
  }

  async #refresh(): Promise<string | null> {
    const { store, onRefused } = this.#options
    const turn = this.#turn
    const stored = await store.get()
    let answer = stored ? await this.#exchange(stored) : null
    if (answer && isRefusal(answer)) {
      // Another process may have just exchanged the token and stored the next one.
      const next = await store.get()
      if (next && next !== stored) answer = await this.#exchange(next)
    }
    // The user has signed out, or signed in again, in the meantime. Discard the new tokens.
    if (turn !== this.#turn) return this.#access?.token ?? null
    if (!answer) return null
    if (isRefusal(answer)) {
      await this.end()
      onRefused()
      return null
    }
    if (!answer.ok) throw unreachable()
    return this.#keep(sessionOf(answer.json))
  }

  /** Treats a network failure like a failure of the backend: the token is kept for another try. */
  #exchange(refreshToken: string): Promise<BackendAnswer> {
    const body = { refresh_token: refreshToken }
    return callBackend(this.#options.backend, '/auth/v1/token?grant_type=refresh_token', { body }).catch(() => ({
      ok: false,
      status: 503,
      json: null,
    }))
  }

  async #keep({ accessToken, refreshToken, seconds }: Session): Promise<string> {
    this.#access = { token: accessToken, expiresAt: this.#options.now() + seconds * 1000 }
    await this.#options.store.set(refreshToken)
    return accessToken
  }
}

interface Session {
  accessToken: string
  refreshToken: string
  /** How long the access token is valid. */
  seconds: number
}

function sessionOf(answer: unknown): Session {
  const { access_token, refresh_token, expires_in } = asObject(answer)
  const session = { accessToken: asText(access_token), refreshToken: asText(refresh_token) }
  if (!session.accessToken || !session.refreshToken) throw new AccountError('Sign-in failed. Try again.', 502)
  return { ...session, seconds: typeof expires_in === 'number' ? expires_in : 3600 }
}
