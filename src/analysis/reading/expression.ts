import { Refusal } from '../../base/refusal.ts'

/** Compiles an expression of somebody's profile; a broken one is theirs to mend. */
export function expression(source: string, flags?: string): RegExp {
  try {
    return new RegExp(source, flags)
  } catch (error) {
    throw new Refusal((error as Error).message)
  }
}
