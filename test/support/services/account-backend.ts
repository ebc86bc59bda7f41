import { randomInt, randomUUID } from 'node:crypto'
import { failingOnFaults, type PlayedModels, playModelsOn } from './models.ts'
import { type Asked, type Services, startServices } from './services.ts'

const KEY = 'publishable-key'

export interface PlayedProfile {
  id: string
  email: string
  first_name: string
  last_name: string
}

export interface AccountBackend {
  /** Values for `QUILLMAP_SUPABASE_URL` and `QUILLMAP_SUPABASE_KEY`. */
  url: string
  key: string
  services: Services
  /** The last sign-in email. Its link redirects to the requested address, with a session in the fragment. */
  mail: { to: string; code: string; link: string }
  /** All accounts, by email address. */
  profiles: Map<string, PlayedProfile>
  /** The hosted AI's models by feature, and the mock models that respond to signed-in users. */
  models: Record<string, string>
  ai: PlayedModels
  /** The encrypted walkthroughs, by id. */
  shares: Map<string, string>
  /** The feedback received. */
  notes: unknown[]
  /** Overrides the response to all paths that start with this one. `null` removes the override. */
  trouble(path: string, answer: Trouble | null): void
  /** Signs a user in without an email, and returns the access token. */
  signIn(email: string): string
  /** Ends all sessions, as another device can. */
  endSessions(): void
  /** Returns every call so far in the form "POST /auth/v1/otp", the oldest first. */
  calls(): string[]
}

/** An error response, or none at all. */
type Trouble = { status: number; json?: object } | 'silence'

interface SignIn {
  email: string
  access: string[]
  refresh: string
}

/** Starts a mock of the hosted account backend. */
export async function playAccountBackend(): Promise<AccountBackend> {
  const services = await startServices()
  const troubles = new Map<string, Trouble>()
  let signIns: SignIn[] = []
  let tokenHash = ''
  const backend: AccountBackend = {
    url: services.url,
    key: KEY,
    services,
    mail: { to: '', code: '', link: '' },
    profiles: new Map(),
    models: {},
    ai: failingOnFaults(playModelsOn(services, (asked) => !!signInOf(asked))),
    shares: new Map(),
    notes: [],
    trouble: (path, answer) => void (answer ? troubles.set(path, answer) : troubles.delete(path)),
    signIn(email) {
      const signIn = { email, access: [], refresh: '' }
      signIns.push(signIn)
      return session(signIn).access_token
    },
    endSessions() {
      signIns = []
    },
    calls: () => services.asked.map(({ method, path }) => `${method} ${path.split('?')[0]}`),
  }

  const refuse = (status: number, json: object = {}) => Response.json(json, { status })
  const expired = () => refuse(403, { error_code: 'otp_expired', msg: 'Token has expired or is invalid' })
  const signInOf = ({ headers }: Asked) =>
    signIns.find(({ access }) => access.some((token) => headers.authorization === `Bearer ${token}`))
  /** Earlier access tokens stay valid, but a refresh token can only be used once. */
  const session = (signIn: SignIn) => {
    const access = `access-${randomUUID()}`
    signIn.access.push(access)
    signIn.refresh = `refresh-${randomUUID()}`
    return { access_token: access, refresh_token: signIn.refresh, expires_in: 3600 }
  }
  const spendMail = () => {
    const { to } = backend.mail
    backend.mail = { to: '', code: '', link: '' }
    const signIn = { email: to, access: [], refresh: '' }
    signIns.push(signIn)
    return session(signIn)
  }

  const on = (what: string, answer: (asked: Asked, query: URLSearchParams) => unknown) =>
    services.on(what, (asked) => {
      const trouble = [...troubles].find(([path]) => asked.path.startsWith(path))?.[1]
      if (trouble === 'silence') return new Promise(() => {})
      if (trouble) return refuse(trouble.status, trouble.json)
      const { pathname, searchParams } = new URL(asked.path, services.url)
      // A clicked link is opened by a browser, which doesn't send the key.
      const isClick = asked.method === 'GET' && pathname === '/auth/v1/verify'
      return isClick || asked.headers.apikey === KEY ? answer(asked, searchParams) : refuse(401)
    })
  const onSignedIn = (what: string, answer: (email: string, asked: Asked) => unknown) =>
    on(what, (asked) => {
      const email = signInOf(asked)?.email
      return email ? answer(email, asked) : refuse(401, { error: 'Who is it?' })
    })

  on('POST /auth/v1/otp', ({ body }, query) => {
    const { email, create_user, data } = body as { email: string; create_user: boolean; data?: object }
    if (!backend.profiles.has(email)) {
      if (!create_user) return refuse(422, { error_code: 'otp_disabled', msg: 'Signups not allowed for otp' })
      backend.profiles.set(email, { id: randomUUID(), email, first_name: '', last_name: '', ...data })
    }
    tokenHash = randomUUID()
    const landing = new URLSearchParams({
      token: tokenHash,
      type: 'magiclink',
      redirect_to: query.get('redirect_to') ?? '',
    })
    const link = `${services.url}/auth/v1/verify?${landing}`
    backend.mail = { to: email, code: `${randomInt(100_000, 1_000_000)}`, link }
    return {}
  })
  on('POST /auth/v1/verify', ({ body }) => {
    const { email, token, token_hash } = body as Record<string, string>
    const { to, code } = backend.mail
    const fits = to && (token_hash ? token_hash === tokenHash : email === to && token === code)
    return fits ? spendMail() : expired()
  })
  on('GET /auth/v1/verify', (_, query) => {
    if (!backend.mail.to || query.get('token') !== tokenHash) return expired()
    const { expires_in, ...tokens } = spendMail()
    const fragment = new URLSearchParams({ ...tokens, expires_in: `${expires_in}` })
    return new Response(null, { status: 303, headers: { location: `${query.get('redirect_to')}#${fragment}` } })
  })
  on('POST /auth/v1/token', ({ body }) => {
    const { refresh_token: token } = body as { refresh_token: string }
    const signIn = signIns.find(({ refresh }) => refresh === token)
    return signIn ? session(signIn) : refuse(400, { error_code: 'refresh_token_not_found' })
  })
  onSignedIn('GET /auth/v1/user', (email) => ({ email }))
  onSignedIn('POST /auth/v1/logout', (_, asked) => {
    const ended = signInOf(asked)
    signIns = signIns.filter((signIn) => signIn !== ended)
    return new Response(null, { status: 204 })
  })
  onSignedIn('GET /rest/v1/profiles', (email) => [backend.profiles.get(email)])
  onSignedIn('GET /rest/v1/ai_settings', () =>
    Object.entries(backend.models).map(([feature, ai_model_id]) => ({ feature, ai_model_id })),
  )
  onSignedIn('POST /functions/v1/feedback', (_, { body }) => {
    backend.notes.push(body)
    return { ok: true, id: `note-${backend.notes.length}` }
  })
  onSignedIn('POST /functions/v1/share', (_, { body }) => {
    const { op, data, id = randomUUID() } = body as { op: string; data?: string; id?: string }
    if (op === 'create' && data) backend.shares.set(id, data)
    else if (!backend.shares.delete(id)) return refuse(404, { error: 'No such walkthrough.' })
    return { id }
  })
  return backend
}
