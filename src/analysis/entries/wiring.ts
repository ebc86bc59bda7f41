import { appliesTo, languageOf, MOUNTS } from '../../packs/registry.ts'
import { WIRING_COMMENT_LINE } from '../text/comment-lines.ts'
import { LONGEST_LINE } from '../text/lines.ts'
import { entryDefsOf } from './definitions.ts'

const PASSED_ON = /^\s*(?:export\s*(?:\*|\{)|__all__\s*=|from\s+\S+\s+import\b|import\s)/
const CLOSING = /^\s*[)}\]]+[;,)]*\s*$/

/** Whether a line only connects code: an import, an export, a mount, or a route that names its handler. */
export function isWiring(path: string, line: string): boolean {
  if (line.length > LONGEST_LINE) return false
  if (WIRING_COMMENT_LINE.test(line) || PASSED_ON.test(line) || CLOSING.test(line)) return true
  const language = languageOf(path)
  return (
    language.imports(line).length > 0 ||
    MOUNTS.some((mount) => appliesTo(mount, language.id) && mount.find(line).length > 0) ||
    entryDefsOf(line, path).some(({ handler }) => handler)
  )
}
