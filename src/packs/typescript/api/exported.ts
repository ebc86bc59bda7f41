import { type EntryDefinition, lineAt } from '../../contract.ts'
import { matchingLines } from '../lines.ts'

const HANDLER = /^\s*export\s+(?:async\s+)?(?:function|const)\s+(GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS)\b/

// `export const { GET, POST } = handlers`, `export { handler as GET, handler as POST }`
const LISTED = /^[ \t]*export\s*(?:const\s*)?\{([^{}]*)\}/gm
const METHOD = /(?:^|\bas\s+|:\s*)(GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS)$/

/** Finds exported functions with the name of an HTTP method. For frameworks with file-based routes. */
export const handlers = (text: string, field: string): EntryDefinition[] => [
  ...matchingLines(text, HANDLER).map(({ match, line }): EntryDefinition => {
    return { api: 'http', root: match[1] ?? '', field, line }
  }),
  ...Array.from(text.matchAll(LISTED), ({ 1: list = '', index }) =>
    list.split(',').flatMap((piece): EntryDefinition[] => {
      const [, root] = METHOD.exec(piece.trim()) ?? []
      return root ? [{ api: 'http', root, field, line: lineAt(text, index), handler: root }] : []
    }),
  ).flat(),
]
