import { Refused } from '../../base/refused.ts'

/** A failure of the sign-in or of the account backend. */
export class AccountError extends Refused {}
