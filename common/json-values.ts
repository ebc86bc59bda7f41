import { attempt } from './attempt.ts'

export type JsonObject = { readonly [key: string]: unknown }

/** The value if it is an object; lists aren't. */
export const objectOrNone = (value: unknown): JsonObject | undefined =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as JsonObject) : undefined

/** The value if it is an object, else an empty one: files that people write hold anything. */
export const asObject = (value: unknown): JsonObject => objectOrNone(value) ?? {}

/** The value that a JSON text holds; undefined when it is no JSON. */
export const jsonIn = (text: string): unknown => attempt(() => JSON.parse(text))

/** The object that a JSON text holds; an empty one when it holds anything else. */
export const objectIn = (text: string): JsonObject => asObject(jsonIn(text))

/** The value if it is a list, else an empty one. */
export const asList = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])

/** The value if it is a text. */
export const textOrNone = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined)

/** The value if it is a text, else an empty one. */
export const asText = (value: unknown): string => textOrNone(value) ?? ''

/** The same without space around it. */
export const trimmed = (value: unknown): string => asText(value).trim()

/** The value if it is a finite number, else 0. */
export const asNumber = (value: unknown): number => (typeof value === 'number' && Number.isFinite(value) ? value : 0)
