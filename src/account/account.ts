import type { AccountStatus, Person } from '../../common/records/account.ts'

/** The account backend that this build signs people in with, if any. */
const BACKEND = { url: '', key: '' }

export interface AccountOptions {
  url?: string
  key?: string
  /** Off for an engine that must leave no trace. */
  required?: boolean
}

/** The session that a clicked sign-in link brings. */
export interface LinkSession {
  accessToken: string
  refreshToken: string
  /** In seconds. */
  expiresIn?: number
}

/** A failure of the sign-in, with the status to answer it with. */
export class AccountError extends Error {
  readonly status: number

  constructor(message: string, status: number) {
    super(message)
    this.status = status
  }
}

/** The person's sign-in with the hosted account backend. Where no backend is configured, nobody has to sign in. */
export class Account {
  readonly url: string
  /** Publishable: it only says which project is called. */
  readonly key: string
  readonly required: boolean

  constructor(options: AccountOptions = {}) {
    this.url = (options.url ?? (process.env.QUILLMAP_SUPABASE_URL || BACKEND.url)).replace(/\/$/, '')
    this.key = options.key ?? (process.env.QUILLMAP_SUPABASE_KEY || BACKEND.key)
    this.required = (options.required ?? true) && this.url !== '' && this.key !== ''
  }

  async status(): Promise<AccountStatus> {
    return { required: this.required, person: this.currentPerson() }
  }

  /** Signs in whoever asked this engine for the link that was clicked; throws an `AccountError`. */
  async acceptLink(_session: LinkSession): Promise<AccountStatus> {
    throw new AccountError('That sign-in link didn’t work. Ask for a new one in Quillo.', 401)
  }

  /** Has this called when the person is found signed out. */
  onSignedOut(_tell: () => void): void {}

  /** The person of the last check, without asking the backend. */
  currentPerson(): Person | null {
    return null
  }
}
