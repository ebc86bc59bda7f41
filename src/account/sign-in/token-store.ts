import { rmSync } from 'node:fs'
import { home } from '../../base/state/home.ts'
import { readJson, writeJson } from '../../base/state/json-file.ts'

/** Keeps the refresh token between runs. Others may write it too, so it is asked afresh whenever the token is needed. */
export interface TokenStore {
  get(): Promise<string | null>
  set(token: string): Promise<void>
  clear(): Promise<void>
}

/** The token in a file that only the person may read. */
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
