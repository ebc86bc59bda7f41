import { basename } from 'node:path/posix'
import { assertNever } from '../../../common/assert-never.ts'
import type { PatternFinding } from '../../../common/records/findings.ts'

const MOST_IN_TITLE = 60
const MOST_IN_NAME = 24
const MOST_OF_PATH = 22

const PATH = /^[^\s/]+(?:\/[^\s/]+){2,}\/?$/

export const patternTitle = (finding: Omit<PatternFinding, 'title'>): string => cut(wholeTitle(finding), MOST_IN_TITLE)

function wholeTitle(finding: Omit<PatternFinding, 'title'>): string {
  const { concern, verdict, rules = [] } = finding
  const code = finding.locations.map((location) => location.code)
  const name = shortName(finding.variant, code)
  const [rule] = rules
  const preferred = preferredTo(finding)
  switch (verdict) {
    case 'violates':
    case 'check':
      if (verdict === 'violates' && rule?.stance === 'forbids') return `${name} where ${basename(rule.file)} forbids it`
      return preferred ? `${name} instead of ${shortName(preferred, [])}` : `${concern}: ${name}`
    case 'first':
      return `First use of ${name}`
    case 'rare':
      return `Unusual ${concern.toLowerCase()}: ${name}`
    case 'new':
      return `New ${concern.toLowerCase()}: ${name}`
    case 'follows':
      return `${concern}: ${name}`
    default:
      return assertNever(verdict)
  }
}

/** Returns the variant that the rules recommend instead, or else the most common one. */
function preferredTo({ variant, rules = [], baseline }: Omit<PatternFinding, 'title'>): string | undefined {
  const asked = rules.find((rule) => rule.variant && rule.variant !== variant)?.variant
  const [usual] = baseline.filter(({ label }) => label !== variant).sort((a, b) => b.count - a.count)
  return asked ?? usual?.label
}

/** `code` are the lines in which the label was found. */
export function shortName(label: string, code: readonly string[]): string {
  // Not the brackets in `app/(shop)/cart/`.
  const plain = label.replace(/\s+\([^)]*\)|\(\)/g, '').trim()
  return cut(PATH.test(plain) ? endOfPath(plain) : oneOf(plain.split(/\s+\/\s+/), code), MOST_IN_NAME)
}

function endOfPath(path: string): string {
  const segments = path.split('/').filter(Boolean)
  let end = segments.pop() ?? ''
  while (segments.length > 0 && end.length + (segments.at(-1) ?? '').length < MOST_OF_PATH)
    end = `${segments.pop()}/${end}`
  return `…/${end}`
}

/** Returns the one of several alternatives, such as "uuid / randomUUID", that occurs in the code. */
function oneOf(alternatives: readonly string[], code: readonly string[]): string {
  const [first = ''] = alternatives
  if (alternatives.length === 1) return first
  // In "datetime now / utcnow", both alternatives belong to the same module.
  const prefix = first.slice(0, first.lastIndexOf(' ') + 1)
  const names = alternatives.map((name) => (name.startsWith(prefix) ? name.slice(prefix.length) : name))
  const found = names.filter((name) => code.some((line) => line.includes(name))).sort((a, b) => b.length - a.length)
  return found[0] ?? names[0] ?? ''
}

const cut = (text: string, most: number): string => (text.length > most ? `${text.slice(0, most - 1)}…` : text)
