import { asNumber } from '../../../common/json-values.ts'
import { componentName } from '../../../common/page-info.ts'
import type { WatchedTab } from '../view/watched-tab.ts'
import { fiberOf } from './annotate-page.ts'
import { callOn } from './nodes.ts'
import { lookupSource, mapFor } from './source-map.ts'

/** What a page is made from. */
export interface Sources {
  /** The worktree's file that a path in a page means, if any. */
  fileOf(written: string): string | undefined
  /** The text of one of its lines, from 1; empty where there is none. */
  lineOf(file: string, line: number): string
}

/** Who rendered an element, and where that is written. */
export interface Written {
  component?: string
  file?: string
  /** From 1. */
  line?: number
}

export interface StackFrame {
  url: string
  line: number
  column: number
}

/** A page may say anything, of any length. */
const MOST_STACK = 10_000
/** The beginning of an element or a fragment in a component's code. */
const TAG = /<[\w$>]/
const FRAME = /((?:https?|file|webpack-internal|webpack):[^\s()]*):(\d+):(\d+)\)?\s*$/
/** What called the component: React itself, and whoever had the page drawn. */
const BOTTOM = /react[-_]stack[-_]bottom[-_]frame/
/** Frameworks, packages and development servers. */
const NOT_THE_APP =
  /\/\.vite\/|\/node_modules\/|\/@react-refresh|react-stack-top-frame|\/_next\/static\/chunks\/(?:main|webpack|react)/

/**
 * `objectId` is the element in its page's own world: the framework leaves its marks there. A source map that isn't loaded by
 * `soon` doesn't count.
 */
export async function readFiber(
  watched: WatchedTab,
  objectId: string,
  { fileOf, lineOf }: Sources,
  soon?: Promise<unknown>,
): Promise<Written> {
  const fiber = await callOn(watched, objectId, fiberOf)
  if (!fiber) return {}
  const component = componentName(fiber.component)
  const file = typeof fiber.file === 'string' ? fileOf(fiber.file) : undefined
  if (file) {
    // The build may have added lines above this one. Then the number is wrong for the file, and no tag stands there.
    const line = asNumber(fiber.line)
    return { component, file, line: TAG.test(lineOf(file, line)) ? line : undefined }
  }

  for (const { url, line, column } of appFrames(fiber.stack)) {
    const map = await mapFor(watched, url, soon)
    const place = map && lookupSource(map, line, column)
    const source = place && fileOf(place.file)
    if (source) return { component, file: source, line: place.line }
  }
  return { component }
}

/**
 * The calls of the app's own code that led to an element, the innermost first. Where a bundle holds packages too, theirs are
 * among them, and only the source map tells them apart.
 */
export function appFrames(stack: unknown): StackFrame[] {
  const [own = ''] = typeof stack === 'string' ? stack.slice(0, MOST_STACK).split(BOTTOM) : []
  return own.split('\n').flatMap((text) => {
    const [, url, line, column] = FRAME.exec(text) ?? []
    return url && !NOT_THE_APP.test(url) ? [{ url, line: Number(line), column: Number(column) }] : []
  })
}
