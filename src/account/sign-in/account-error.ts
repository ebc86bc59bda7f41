/** A failure of the sign-in or of the account backend. `message` is for the user, `status` for the HTTP response. */
export class AccountError extends Error {
  readonly status: number

  constructor(message: string, status = 400) {
    super(message)
    this.status = status
  }
}
