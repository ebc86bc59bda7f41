import { Refusal } from '../../base/refusal.ts'

/** Compiles a pattern from a profile. An error is reported to the user, who can fix the profile. */
export function expression(source: string, flags?: string): RegExp {
  try {
    return new RegExp(source, flags)
  } catch (error) {
    throw new Refusal((error as Error).message)
  }
}
