import type { Expression, Statement } from './code.ts'

/** A block of a `switch`. Without values, it is the default. */
export interface Case {
  values: readonly Expression[]
  body: readonly Statement[]
}

const MOST_CASES = 100

/** Translates a `switch`. Without a value to compare, the cases have conditions. */
export function switchOn(value: Expression | undefined, cases: readonly Case[]): Statement[] {
  if (cases.length > MOST_CASES) return [{ is: 'branches', blocks: cases.map(({ body }) => body) }]
  const [from, to] = [value?.from ?? 0, value?.to ?? 0]
  // No name in the code contains a space.
  const compared: Expression = { is: 'name', name: 'switch value', from, to }
  const tests = (values: readonly Expression[]): readonly Expression[] =>
    value ? values.map((each) => ({ is: 'operation', operator: '==', parts: [compared, each], from, to })) : values
  const otherwise = cases.find(({ values }) => values.length === 0)?.body ?? []
  const rest = cases
    .filter(({ values }) => values.length > 0)
    .reduceRight<readonly Statement[]>((others, { values, body }) => {
      const test = tests(values).reduce((left, right) => ({
        is: 'operation',
        operator: '||',
        parts: [left, right],
        from,
        to,
      }))
      return [{ is: 'branches', test, blocks: [body, others] }]
    }, otherwise)
  return value ? [{ is: 'block', body: [{ is: 'assign', to: compared, value, declares: true }, ...rest] }] : [...rest]
}
