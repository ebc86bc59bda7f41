import { asNumber } from '../../../common/json-values.ts'
import { componentName } from '../../../common/page-info.ts'
import type { WatchedTab } from '../view/watched-tab.ts'
import { fiberOf } from './annotate-page.ts'
import { callOn } from './nodes.ts'
import { lookupSource, mapFor } from './source-map.ts'

/** Reads the source code of a page. */
export interface Sources {
  /** Returns the worktree's file for a path in the page. */
  fileOf(written: string): string | undefined
  /** Returns a line of a file, or '' if it doesn't exist. Lines are numbered from 1. */
  lineOf(file: string, line: number): string
}

/** The component that rendered an element, and its place in the source code. */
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

/** Pages may contain texts of any length. */
const MOST_STACK = 10_000
/** Start of an element or a fragment in JSX. */
const TAG = /<[\w$>]/
const FRAME = /((?:https?|file|webpack-internal|webpack):[^\s()]*):(\d+):(\d+)\)?\s*$/
/** Below this frame are only React, and the code that rendered the page. */
const BOTTOM = /react[-_]stack[-_]bottom[-_]frame/
/** Frameworks, packages and development servers. */
const NOT_THE_APP =
  /\/\.vite\/|\/node_modules\/|\/@react-refresh|react-stack-top-frame|\/_next\/static\/chunks\/(?:main|webpack|react)/

/** `soon` limits the wait for source maps. `objectId` must be from the page's context, where React stores its data. */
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
    // The build may have added lines, so that the number is wrong. Then there is usually no tag in this line.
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
 * Returns the stack frames of the app, innermost first. In a bundle, only the source map can distinguish them from
 * those of packages, so these are included.
 */
export function appFrames(stack: unknown): StackFrame[] {
  const [own = ''] = typeof stack === 'string' ? stack.slice(0, MOST_STACK).split(BOTTOM) : []
  return own.split('\n').flatMap((text) => {
    const [, url, line, column] = FRAME.exec(text) ?? []
    return url && !NOT_THE_APP.test(url) ? [{ url, line: Number(line), column: Number(column) }] : []
  })
}
