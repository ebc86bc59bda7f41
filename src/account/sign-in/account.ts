import { rmSync } from 'node:fs'
import { accountBackend } from '../../../common/build-settings.ts'
import { asObject, asText } from '../../../common/json-values.ts'
import type { AccountStatus, Person } from '../../../common/records/account.ts'
import type { FeedbackReport } from '../../../common/records/feedback.ts'
import { home } from '../../base/state/home.ts'
import { readJson, writeJson } from '../../base/state/json-file.ts'
import { AccountError } from './account-error.ts'
import { type Backend, type BackendCall, callBackend } from './backend.ts'
import { type AiModels, HostedModels } from './hosted-models.ts'
import { linkToken } from './link-token.ts'
import { codeRefusal, verifyRefusal } from './refusals.ts'
import { SignIn } from './sign-in.ts'
import { defaultTokenStore, type TokenStore } from './token-store.ts'

const LINK_MS = 60 * 60 * 1000
const MODELS = '/rest/v1/ai_settings?select=feature,ai_model_id'

export interface AccountOptions {
  url?: string
  key?: string
  /** False for an engine that must leave no trace. */
  required?: boolean
  store?: TokenStore
  /** Stores the last known user, for when the backend can't be reached. */
  cacheFile?: string
  /** The timeout for requests to the backend. */
  waitMs?: number
  now?: () => number
}

export interface CodeRequest {
  email: string
  /** `signup` creates the account with its first code; `login` sends codes only to existing accounts. */
  mode: 'signup' | 'login'
  firstName: string
  lastName: string
  /** The page that a clicked link opens. */
  redirectTo: string
}

/** The session from a clicked sign-in link. */
export interface LinkSession {
  accessToken: string
  refreshToken: string
  /** In seconds. */
  expiresIn?: number
}

/**
 * The user's account, and the requests that require a sign-in. If no backend is configured, no sign-in is needed. All
 * failures throw an `AccountError`.
 */
export class Account {
  readonly required: boolean
  readonly #backend: Backend
  readonly #cacheFile: string
  readonly #now: () => number
  readonly #signIn: SignIn
  readonly #models: HostedModels
  readonly #signedOutHandlers: (() => void)[] = []
  /** By email address, until when a clicked link is accepted. */
  readonly #asked = new Map<string, number>()
  /** Undefined until it is first needed. */
  #person: Person | null | undefined

  constructor(options: AccountOptions = {}) {
    const { store = defaultTokenStore(), cacheFile = home('account.json'), waitMs = 20_000, now = Date.now } = options
    const made = accountBackend(process.env)
    const { url = made.url, key = made.key } = options
    this.required = (options.required ?? true) && url !== '' && key !== ''
    this.#backend = { url, key, waitMs }
    this.#cacheFile = cacheFile
    this.#now = now
    this.#signIn = new SignIn({ backend: this.#backend, store, now, onRefused: () => this.#tellSignedOut() })
    this.#models = new HostedModels(() => this.#readModels(), now)
  }

  /** The URL of the hosted AI, which requires an access token. */
  get aiUrl(): string {
    return `${this.#backend.url}/functions/v1/ai`
  }

  /** Requests a sign-in email with a code, a link or both. */
  async requestCode(request: CodeRequest): Promise<void> {
    const email = addressOf(request.email)
    const firstName = request.firstName.trim()
    const lastName = request.lastName.trim()
    const isNew = request.mode === 'signup'
    if (!/^[^@\s]+@[^@\s]+\.[^@\s]+$/.test(email)) throw new AccountError('Enter a valid email address.')
    if (isNew && !(firstName && lastName)) throw new AccountError('Enter your first and last name.')
    const names = { first_name: firstName.slice(0, 100), last_name: lastName.slice(0, 100) }
    const answer = await this.#call(`/auth/v1/otp?redirect_to=${encodeURIComponent(request.redirectTo)}`, {
      body: { email, create_user: isNew, ...(isNew && { data: names }) },
    })
    if (!answer.ok) throw codeRefusal(answer)
    this.#asked.set(email, this.#now() + LINK_MS)
  }

  /** Signs in with the code from the email, or with its link if the user has pasted that instead. */
  async verify(email: string, typed: string): Promise<AccountStatus> {
    const code = typed.replace(/\s/g, '')
    const link = linkToken(code)
    if (!link && !/^\d{6}$/.test(code)) throw new AccountError('Enter the 6-digit code from the email.')
    const body = link ?? { type: 'email', email: addressOf(email), token: code }
    const answer = await this.#call('/auth/v1/verify', { body })
    if (!answer.ok) throw verifyRefusal(answer, link ? 'link' : 'code')
    return this.#begin(answer.json)
  }

  /**
   * Signs in with the session of a clicked link. This works once, and only for an address requested here, or another
   * site could sign this machine in to someone else's account.
   */
  async acceptLink({ accessToken, refreshToken, expiresIn }: LinkSession): Promise<AccountStatus> {
    const answer = await this.#call('/auth/v1/user', { token: accessToken })
    const email = addressOf(asText(asObject(answer.json).email))
    if (!answer.ok || !email) {
      throw new AccountError('That sign-in link didn’t work. Ask for a new one in Quillo.', 401)
    }
    const until = this.#asked.get(email) ?? 0
    this.#asked.delete(email)
    if (until <= this.#now()) throw new AccountError('Sign in from the Quillo app, then use the newest email.', 403)
    return this.#begin({ access_token: accessToken, refresh_token: refreshToken, expires_in: expiresIn })
  }

  /** Returns a valid access token, or null if no one is signed in. */
  token(): Promise<string | null> {
    return this.#signIn.token()
  }

  /** Returns a new access token, for when the backend has rejected the last one. */
  renew(): Promise<string | null> {
    return this.#signIn.renew()
  }

  /** Registers a callback for when the backend has ended the session. */
  onSignedOut(tell: () => void): void {
    this.#signedOutHandlers.push(tell)
  }

  /** Asks the backend who is signed in. If it can't be reached, returns the last known user. */
  async status(): Promise<AccountStatus> {
    if (!this.required) return { required: false, person: null }
    try {
      return await this.#check()
    } catch (error) {
      const person = error instanceof AccountError && error.status === 503 && this.#lastSeen()
      if (!person) throw error
      return { required: true, person, offline: true }
    }
  }

  /** Returns the last known user without asking the backend. */
  currentPerson(): Person | null {
    if (!this.required) return null
    if (this.#person === undefined) this.#person = this.#lastSeen()
    return this.#person
  }

  async signOut(): Promise<void> {
    const token = await this.#signIn.end()
    this.#forget()
    // Don't wait for the backend: here, the user is signed out in any case.
    if (token) this.#call('/auth/v1/logout?scope=local', { method: 'POST', token }).catch(() => {})
  }

  /** Sends a note to Quillo's developers, and returns the backend's response. */
  sendFeedback(report: FeedbackReport): Promise<Record<string, unknown>> {
    return this.#fn('feedback', report)
  }

  /** Uploads an encrypted walkthrough, and returns its id. */
  async share(data: string): Promise<string> {
    const id = asText((await this.#fn('share', { op: 'create', data })).id)
    if (!id) throw new AccountError("Couldn't make the link. Try again.", 502)
    return id
  }

  async unshare(id: string): Promise<void> {
    await this.#fn('share', { op: 'delete', id })
  }

  /** Returns the last known models of the hosted AI, without waiting. */
  aiModels(): AiModels {
    return this.#models.current()
  }

  async #check(): Promise<AccountStatus> {
    const { turn } = this.#signIn
    const token = await this.token()
    if (!token) {
      this.#forget()
      return { required: true, person: null }
    }
    const [profile, models] = await Promise.all([
      // Select every column: naming one that the backend lacks would fail the request.
      this.#call('/rest/v1/profiles?select=*', { token }),
      this.#call(MODELS, { token }),
    ])
    if (turn !== this.#signIn.turn) return this.#check()
    this.#models.apply(models.json)
    if (!profile.ok) throw new AccountError("Couldn't load your account.", 503)
    const person = personOf(profile.json)
    this.#remember(person)
    return { required: true, person }
  }

  async #begin(session: unknown): Promise<AccountStatus> {
    await this.#signIn.begin(session)
    // Another user may have been signed in before.
    this.#forget()
    return this.status()
  }

  #tellSignedOut(): void {
    this.#forget()
    for (const tell of this.#signedOutHandlers) tell()
  }

  #lastSeen(): Person | null {
    return readJson<{ person?: Person }>(this.#cacheFile, {}).person ?? null
  }

  #remember(person: Person): void {
    this.#person = person
    try {
      writeJson(this.#cacheFile, { person }, { mode: 0o600 })
    } catch {
      // Not fatal: the file is only needed when the backend can't be reached.
    }
  }

  #forget(): void {
    this.#person = null
    rmSync(this.#cacheFile, { force: true })
  }

  async #readModels(): Promise<unknown> {
    const token = await this.token()
    return token && (await this.#call(MODELS, { token })).json
  }

  /** Calls a function of the backend for the signed-in user. */
  async #fn(name: string, body: object): Promise<Record<string, unknown>> {
    const path = `/functions/v1/${name}`
    const token = await this.token()
    if (!token) throw new AccountError('Sign in first.', 401)
    let answer = await this.#call(path, { body, token })
    if (answer.status === 401) {
      // The session may have ended on another device, which the token doesn't show.
      const renewed = await this.renew()
      if (!renewed) throw new AccountError('You were signed out of Quillo. Sign in again.', 401)
      answer = await this.#call(path, { body, token: renewed })
    }
    const result = asObject(answer.json)
    if (answer.ok) return result
    throw new AccountError(asText(result.error) || `${name} failed (${answer.status}).`, answer.status)
  }

  #call(path: string, call: BackendCall) {
    return callBackend(this.#backend, path, call)
  }
}

const addressOf = (typed: string) => typed.trim().toLowerCase()

/** Parses the user's profile. If there is none yet, the id is missing and the texts are empty. */
function personOf(profiles: unknown): Person {
  const { id, email, first_name, last_name } = asObject(Array.isArray(profiles) ? profiles[0] : null)
  const person = { email: asText(email), firstName: asText(first_name), lastName: asText(last_name) }
  return typeof id === 'string' ? { id, ...person } : person
}
