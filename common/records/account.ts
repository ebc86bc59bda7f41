/** The signed-in user. `id` is absent and the names are empty until the backend has a profile. */
export interface Person {
  id?: string
  email: string
  firstName: string
  lastName: string
}

export interface AccountStatus {
  /** Whether the engine requires signing in. */
  required: boolean
  person: Person | null
  /** The backend couldn't be reached, so this is the last known state. */
  offline?: true
}
