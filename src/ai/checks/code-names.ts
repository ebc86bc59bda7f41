import type { AnalysisFile } from '../../../common/records/analysis.ts'
import { diffText } from '../prompts/patches.ts'

type Diff = Pick<AnalysisFile, 'path' | 'hunks'>

const SPAN = /`([^`]+)`/g
// Dotted names, camelCase, snake_case and PascalCase.
const NAME =
  /(?<![\w$.])(?:[A-Za-z_$][\w$]*(?:\.[A-Za-z_$][\w$]*)+|[a-z][a-z\d]+[A-Z]\w*|[A-Za-z]+_\w+|[A-Z][a-z\d]+[A-Z]\w*)/g

/** Whether all code that a line names is in the file's diff or text. It may name the function around a change. */
export function namesCheckOut(line: string, file: Diff, text = ''): boolean {
  const names = namesIn(line)
  if (names.length === 0) return true
  const diff = diffText(file.hunks)
  return names.every((name) => mentions(diff, name) || mentions(text, name))
}

/** Whether a reason links two changed files: it must name code that is in both diffs, and none that is in neither. */
export function linkCheckOut(why: string, file: Diff, other: Diff | undefined): boolean {
  if (!other || other.path === file.path) return false
  const names = namesIn(why)
  const [here, there] = [diffText(file.hunks), diffText(other.hunks)]
  const isIn = (diff: string) => (name: string) => mentions(diff, name)
  return (
    names.some((name) => isIn(here)(name) && isIn(there)(name)) &&
    names.every((name) => isIn(here)(name) || isIn(there)(name))
  )
}

/** Returns the code names in a text, with or without backticks. */
function namesIn(text: string): string[] {
  const spans = [...text.matchAll(SPAN)].map(([, span]) => span!.replace(/\(\)$/, ''))
  return [...new Set([...spans, ...(text.match(NAME) ?? [])])]
}

const mentions = (text: string, name: string) =>
  text.includes(name) || text.includes(name.slice(name.lastIndexOf('.') + 1))
