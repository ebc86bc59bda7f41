import type { EntryDefinition } from '../../contract.ts'
import { matchingLines } from '../lines.ts'

const HANDLER = /^\s*export\s+(?:async\s+)?(?:function|const)\s+(GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS)\b/

/** A route for each function that a file exports under a method's name, where the framework takes the path from the file's. */
export const handlers = (text: string, field: string): EntryDefinition[] =>
  matchingLines(text, HANDLER).map(({ match, line }) => ({ api: 'http', root: match[1] ?? '', field, line }))
