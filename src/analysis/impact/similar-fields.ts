import type { DiffHunk, DiffLine } from '../../../common/records/diff.ts'
import { codeWithoutForm } from '../text/edits.ts'

// `jsonschema:"enum=open,enum=paid" jsonschema_description:"The state"`
const DOCUMENTATION = /\s*\bjsonschema(?:_\w+)?:"(?:\\.|[^"\\])*"/g
const TAG = /\s*`[^`]*`\s*$/
// `max_length=50`, `verbose_name=_("Name")`, which forms use, but no code that reads the field
const FORM_OPTION =
  /,?\s*\b(?:db_index|help_text|max_length|validators|verbose_name)=(?:\w*\([^()]*\)|\[[^[\]]*\]|[^,()]+)(?=[,)])/g
// `z.string().min(1)`, which has the same type as `z.string()`
const RULE =
  /\.(?:describe|email|gte?|int|length|lte?|max|message|min|nonempty|nonnegative|positive|regex|trim|url|uuid)\((?:[^()]|\([^()]*\))*\)/g
// `Order`, `*shop.Order`
const EMBEDDED = /^\s+\*?(?:\w+\.)?[A-Z]\w*$/

/**
 * Returns the fields that were only moved or got other tags, rules or options for forms, and the structs that a Go struct
 * additionally embeds.
 */
export function similarFields(
  path: string,
  hunks: readonly DiffHunk[],
  ownerOf: (line: DiffLine) => string | undefined,
): ReadonlySet<DiffLine> {
  const isGo = path.endsWith('.go')
  const idle = isGo ? TAG : path.endsWith('.py') ? FORM_OPTION : RULE
  const fields = hunks
    .flatMap((hunk) => hunk.lines)
    .flatMap((line) =>
      line.t === ' ' ? [] : { line, field: `${ownerOf(line)} ${codeWithoutForm([line.text.replace(idle, '')])}` },
    )
  const fieldsOn = (side: DiffLine['t']) => new Set(fields.flatMap(({ line, field }) => (line.t === side ? field : [])))
  const [old, now] = [fieldsOn('-'), fieldsOn('+')]
  const isEmbedded = ({ text }: DiffLine) => isGo && EMBEDDED.test(text.replace(TAG, ''))
  const hasOldParts = fields.some(({ line }) => line.t === '-' && isEmbedded(line))
  const isSimilar = ({ line, field }: (typeof fields)[number]) =>
    (old.has(field) && now.has(field)) || (line.t === '+' && !hasOldParts && isEmbedded(line))
  return new Set(fields.flatMap((each) => (isSimilar(each) ? each.line : [])))
}

/** Returns the fields of Go structs of which only the documentation for schemas was edited. */
export function documentedFields(path: string, hunks: readonly DiffHunk[]): ReadonlySet<DiffLine> {
  if (!path.endsWith('.go')) return new Set()
  const fields = hunks
    .flatMap(({ lines }) => lines.filter(({ t, text }) => t !== ' ' && text.includes('jsonschema')))
    .map((line) => ({ line, field: codeWithoutForm([line.text.replace(DOCUMENTATION, '')]) }))
  const found = new Set(fields.map(({ line, field }) => line.t + field))
  return new Set(fields.flatMap(({ line, field }) => (found.has(`-${field}`) && found.has(`+${field}`) ? line : [])))
}
