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
  /** What `QUILLMAP_SUPABASE_URL` and `QUILLMAP_SUPABASE_KEY` are to say. */
  url: string
  key: string
  services: Services
  /** The last sign-in mail. Its link lands where the request wanted it to, with a session in the fragment. */
  mail: { to: string; code: string; link: string }
  /** Everybody who has an account, by address. */
  profiles: Map<string, PlayedProfile>
  /** The hosted AI's models by feature, and those who answer for it to everybody who is signed in. */
  models: Record<string, string>
  ai: PlayedModels
  /** The sealed texts that are kept, by id. */
  shares: Map<string, string>
  /** The notes received. */
  notes: unknown[]
  /** Takes the place of the answer to every call whose path begins so; null lets the backend answer again. */
  trouble(path: string, answer: Trouble | null): void
  /** Signs a person in without a mail, and gives the access token. */
  signIn(email: string): string
  /** Ends all sign-ins, as another device may. */
  endSessions(): void
  /** Every call so far as "POST /auth/v1/otp", the oldest first. */
  calls(): string[]
}

/** A refusal or failure, or silence. */
type Trouble = { status: number; json?: object } | 'silence'

interface SignIn {
  email: string
  access: string[]
  refresh: string
}

/** Plays the hosted account backend on the shared server. */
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
  /** Earlier access tokens stay good; a refresh token can be exchanged once. */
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
      // A clicked link comes from a browser, which knows no key.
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
