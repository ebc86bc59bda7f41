import type { SuggestedProfile } from '../../common/records/profile.ts'

/** A profile made from what a repository's code shows at HEAD; null when it shows nothing that is particular to it. */
export function suggestProfile(_repo: string): SuggestedProfile | null {
  return null
}
