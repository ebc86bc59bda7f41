import { asObject, asText } from '../../../common/json-values.ts'
import { AccountError } from './account-error.ts'
import { type Backend, type BackendAnswer, callBackend, unreachable } from './backend.ts'
import type { TokenStore } from './token-store.ts'

// An access token this close to its end might run out on the way.
const SPARE_MS = 60_000

const isRefusal = ({ status }: BackendAnswer) => status >= 400 && status < 500 && status !== 429

export interface SignInOptions {
  backend: Backend
  store: TokenStore
  now: () => number
  /** Called when the backend ended the sign-in: it was revoked, ran out, or ended elsewhere. */
  onRefused: () => void
}

/** This machine's sign-in: a refresh token in the store, and in memory the access token it was last exchanged for. */
export class SignIn {
  readonly #options: SignInOptions
  #turn = 0
  #access: { token: string; expiresAt: number } | null = null
  /** Shared by all who need a token meanwhile: the backend takes a refresh token once. */
  #refreshing: Promise<string | null> | null = null

  constructor(options: SignInOptions) {
    this.#options = options
  }

  /** Grows with every sign-in and sign-out, so that answers still on their way can tell that they come too late. */
  get turn(): number {
    return this.#turn
  }

  /** A valid access token; null when nobody is signed in. */
  async token(): Promise<string | null> {
    if (this.#access && this.#access.expiresAt - this.#options.now() > SPARE_MS) return this.#access.token
    this.#refreshing ??= this.#refresh().finally(() => {
      this.#refreshing = null
    })
    return this.#refreshing
  }

  /** A new access token, for when the backend refused one that still looks valid here. */
  renew(): Promise<string | null> {
    this.#access = null
    return this.token()
  }

  /** Takes the session of somebody who just signed in. */
  async begin(answer: unknown): Promise<void> {
    const session = sessionOf(answer)
    this.#turn++
    await this.#keep(session)
  }

  /** Forgets the sign-in, and gives the access token that was in use. */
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
      // Another process may have exchanged the token a moment ago, and stored the next one.
      const next = await store.get()
      if (next && next !== stored) answer = await this.#exchange(next)
    }
    // Signed out meanwhile, or signed in anew: what was exchanged belongs to nobody here.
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

  /** A backend out of reach counts like one in trouble: the token stays for a later try. */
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
