import { expect, test } from 'vitest'
import type { LanguageReader } from './contract.ts'
import {
  appliesTo,
  CONCERNS,
  ENTRIES,
  ENTRY_GREPS,
  GENERATORS,
  INSTANCES,
  LAYERS,
  LIBRARIES,
  languageOf,
  MARKERS,
  METHOD_HINTS,
  MOUNTS,
  OPS,
  PACKS,
  ROLES,
  SCHEMAS,
} from './registry.ts'

test('every pack stands in the tables', () => {
  const sizes = { LAYERS, MARKERS, ROLES, GENERATORS, ENTRIES, ENTRY_GREPS, MOUNTS, METHOD_HINTS, SCHEMAS, INSTANCES }
  expect(PACKS).toHaveLength(41)
  expect(Object.fromEntries(Object.entries(sizes).map(([name, table]) => [name, table.length]))).toEqual({
    LAYERS: 9,
    MARKERS: 11,
    ROLES: 27,
    GENERATORS: 2,
    ENTRIES: 14,
    ENTRY_GREPS: 2,
    MOUNTS: 5,
    METHOD_HINTS: 1,
    SCHEMAS: 10,
    INSTANCES: 3,
  })
  expect(Object.keys(LIBRARIES)).toHaveLength(162)
  expect(LIBRARIES.constructor).toBeUndefined()
  expect(CONCERNS.map(({ language }) => language).join()).toBe(
    [...Array(9).fill('typescript'), ...Array(5).fill('python'), ...Array(4).fill('go')].join(),
  )
  expect(ROLES.map(({ layer }) => layer).join()).toBe(
    [...Array(14).fill('entry'), ...Array(12).fill('data'), 'ui'].join(),
  )
})
