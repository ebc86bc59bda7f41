import { keeping, oncePer } from '../../../common/once.ts'
import type { DiffFile, DiffHunk } from '../../../common/records/diff.ts'
import type { LanguageId } from '../../../common/records/profile.ts'
import { onlyConnects } from '../../packs/program/written-routes.ts'
import { appliesTo, languageOf, MOUNTS, PROGRAMS } from '../../packs/registry.ts'
import { WIRING_COMMENT_LINE } from '../text/comment-lines.ts'
import { LONGEST_LINE } from '../text/lines.ts'
import { entryDefsOf } from './definitions.ts'

const PASSED_ON = /^\s*(?:export\s*(?:\*|\{)|__all__\s*=|from\s+\S+\s+import\b|import\s)/
// Text without a call isn't worth parsing.
const MAY_CALL = /\w\([^)]/
const CLOSING = /^\s*[)}\]]+[;,)]*\s*$/

// Go has no other statements outside of functions.
const inFunction = (line: string, language: LanguageId) => (language === 'go' ? `func add() {\n${line}\n}` : line)

/** Whether all changed lines of a file only connect code. */
export const isWiring = ({ path, hunks }: Pick<DiffFile, 'path' | 'hunks'>): boolean => areWiring(hunks)(path)

const areWiring = oncePer((hunks: readonly DiffHunk[]) =>
  keeping((path) =>
    hunks.every(({ lines }) => lines.every(({ t, text }) => t === ' ' || !text.trim() || isWiringLine(path, text))),
  ),
)

/** Whether a line is an import, an export, a mount, or a route that names its handler. */
function isWiringLine(path: string, line: string): boolean {
  if (line.length > LONGEST_LINE) return false
  if (WIRING_COMMENT_LINE.test(line) || PASSED_ON.test(line) || CLOSING.test(line)) return true
  const language = languageOf(path)
  return (
    language.imports(line).length > 0 ||
    MOUNTS.some((mount) => appliesTo(mount, language.id) && mount.find(line).length > 0) ||
    entryDefsOf(line, path).some(({ handler }) => handler) ||
    (MAY_CALL.test(line) && onlyConnects(PROGRAMS[language.id]!.translate(inFunction(line.trim(), language.id), path)))
  )
}
