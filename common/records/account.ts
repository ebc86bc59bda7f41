/** The signed-in person. */
export interface Person {
  /** Missing while the backend holds no profile. */
  id?: string
  email: string
  firstName: string
  lastName: string
}

export interface AccountStatus {
  /** Whether the engine wants someone signed in. */
  required: boolean
  person: Person | null
  /** The backend was out of reach: this is the last state it gave. */
  offline?: true
}
