/** A request that can't be granted. `message` is a sentence for the user, `status` that of the HTTP response. */
export class Refused extends Error {
  readonly status: number

  constructor(message: string, status = 400) {
    super(message)
    this.status = status
  }
}
