import { expect, test } from 'vitest'
import type { Comment } from '../../common/records/comments.ts'
import type { Risk, RiskSet } from '../../common/records/risks.ts'
import { countRisks } from './risk-reviews.ts'

test('counts the open risks, and reports that an agent is fixing one', () => {
  const risk = (key: string, more: Partial<Risk>) => ({ key, tier: 'must', kind: 'money', ...more }) as Risk
  const risks = [
    risk('a', {}),
    risk('b', { tier: 'check' }),
    risk('c', { state: 'fixed' }),
    risk('d', { kind: 'data' }),
  ]
  const last = { risks } as RiskSet
  expect(countRisks(last, [], { a: 'checked' })).toEqual({ must: 1, check: 1, mustKind: 'data' })
  const comment = { status: 'open', source: { kind: 'risk', key: 'a' } } as unknown as Comment
  expect(countRisks(last, [comment])).toEqual({ must: 2, check: 1, mustKind: 'money', fixing: true })
  expect(countRisks(last, [comment], { a: 'wrong', b: 'checked', d: 'wrong' })).toBeUndefined()
  expect(countRisks(undefined, [comment])).toBeUndefined()
})
