import { asObject } from '../../../common/json-values.ts'
import { ruleOf } from '../../../common/usage-events.ts'

export type UsageSource = 'engine' | 'page'
export type UsageProperties = Record<string, string | number>

const MOST = 10_000_000
const VERSION = /^\d{1,4}\.\d{1,4}\.\d{1,6}(?:-[a-z]{1,10}\.\d{1,6})?$/

/** Whether a text has the form of our version numbers. */
export const isVersion = (text: string): boolean => VERSION.test(text)

/** Returns the permitted properties of an event, or null if the event itself isn't permitted. */
export function cleanUsage(event: string, properties: unknown, from: UsageSource): UsageProperties | null {
  const rule = ruleOf(event)
  if (!rule || (from === 'page' && !rule.page)) return null
  const given = asObject(properties)
  const clean: UsageProperties = {}
  for (const [name, allowed] of Object.entries(rule.properties)) {
    const value = given[name]
    if (allowed === 'count') {
      if (Number.isInteger(value) && (value as number) >= 0 && (value as number) <= MOST) clean[name] = value as number
    } else if (typeof value === 'string') {
      if (allowed === 'version' ? isVersion(value) : allowed.includes(value)) clean[name] = value
    }
  }
  return clean
}
