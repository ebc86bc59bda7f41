import type { PageInfo } from './records/page-notes.ts'

/** How a note names the place on the page that it points at. */
export function pageLabel({ kind, component, tag, quote = '' }: PageInfo): string {
  if (kind === 'text') return `“${quote.slice(0, 60)}”`
  const name = component || tag
  const element = name ? `<${name}>` : 'the page'
  return kind === 'area' ? `Area around ${element}` : element
}
