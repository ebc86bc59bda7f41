/** The signed-in person. While the backend holds no profile, there is no id and the texts are empty. */
export interface Person {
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
