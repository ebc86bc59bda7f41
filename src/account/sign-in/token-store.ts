import { rmSync } from 'node:fs'
import { home } from '../../base/state/home.ts'
import { readJson, writeJson } from '../../base/state/json-file.ts'

/** Stores the refresh token. Other processes may replace it, so read it again whenever it is needed. */
export interface TokenStore {
  get(): Promise<string | null>
  set(token: string): Promise<void>
  clear(): Promise<void>
}

/** Stores the token in a file that only the user can read. */
export const fileTokenStore = (file: string): TokenStore => ({
  async get() {
    const { refreshToken } = readJson<{ refreshToken?: unknown }>(file, {})
    return typeof refreshToken === 'string' && refreshToken ? refreshToken : null
  },
  async set(refreshToken) {
    writeJson(file, { refreshToken }, { mode: 0o600 })
  },
  async clear() {
    rmSync(file, { force: true })
  },
})

export const defaultTokenStore = (): TokenStore => fileTokenStore(home('account-token.json'))
