/** A failure of the sign-in or of a call of the account backend: a sentence for the person, and the status to answer. */
export class AccountError extends Error {
  readonly status: number

  constructor(message: string, status = 400) {
    super(message)
    this.status = status
  }
}
