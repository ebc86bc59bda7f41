import type { AnalysisFile } from '../../../common/records/analysis.ts'
import { capitalize } from '../../kit/pieces/text.ts'
import { endsNote } from './line-ends.ts'

/** Explains why a file has no lines to show. */
export function noLinesNote(file: AnalysisFile): string {
  const facts = [file.status === 'renamed' && 'renamed', modeNote(file), reasonOf(file)]
  return capitalize(facts.filter(Boolean).join(' · '))
}

function reasonOf({ status, added, removed, binary, cut }: AnalysisFile): string {
  if (cut) return 'too large to show, or not readable'
  if (binary || added + removed > 0) return 'binary file · not shown'
  return status === 'added' || status === 'deleted' ? 'empty file' : 'no content changes'
}

/** Returns what a diff's lines don't show, or undefined. */
export function fileNote(file: AnalysisFile): string | undefined {
  const { cut, link, hunks } = file
  const facts = [
    modeNote(file),
    link === true && 'symbolic link · the line is the path that it points to',
    link === false && 'was a symbolic link',
    cut ? 'too many changed lines to show them all · these are the first ones' : endsNote(hunks),
  ]
  return capitalize(facts.filter(Boolean).join(' · ')) || undefined
}

function modeNote({ executable }: AnalysisFile): string | undefined {
  if (executable === undefined) return undefined
  return executable ? 'now executable' : 'no longer executable'
}
