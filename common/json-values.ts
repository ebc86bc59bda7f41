import { attempt } from './attempt.ts'

export type JsonObject = { readonly [key: string]: unknown }

/** The keys of all members of a union. */
export type KeysOf<T> = T extends unknown ? keyof T : never

/** A `T` from outside that hasn't been validated: any member may be missing, or have any type. */
export type Unchecked<T> = { readonly [K in KeysOf<T>]?: unknown }

/** Returns the value if it is an object other than an array. */
export const objectOrNone = (value: unknown): JsonObject | undefined =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as JsonObject) : undefined

/** Returns the value if it is an object, else `{}`. */
export const asObject = (value: unknown): JsonObject => objectOrNone(value) ?? {}

/** Parses JSON. Returns undefined if it is invalid. */
export const jsonIn = (text: string): unknown => attempt(() => JSON.parse(text))

/** Parses a JSON object. Returns `{}` if the text is anything else. */
export const objectIn = (text: string): JsonObject => asObject(jsonIn(text))

export const asList = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])

/** Returns the items of a list as objects, with `{}` for anything else. */
export const asObjects = (value: unknown): JsonObject[] => asList(value).map(asObject)

export const textOrNone = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined)

export const asText = (value: unknown): string => textOrNone(value) ?? ''

/** Whether the value is a text that isn't blank. */
export const isText = (value: unknown): value is string => trimmed(value) !== ''

/** Returns the trimmed text, or '' if the value isn't a string. */
export const trimmed = (value: unknown): string => asText(value).trim()

/** Returns the value if it is a finite number, else 0. */
export const asNumber = (value: unknown): number => (typeof value === 'number' && Number.isFinite(value) ? value : 0)
