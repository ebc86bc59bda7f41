import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { goReader } from '../../../src/packs/go/language.ts'
import { type BenchInput, commitAll } from '../input/input.ts'
import { runScript } from '../input/own-process.ts'
import type { Row } from '../input/row.ts'

const FILES = 10_000
const FUNCTIONS = 30

const goStep = (step: 'read' | 'first' | 'again') => (input: BenchInput) =>
  runScript<number>('scripts/go-index.ts', step, goRepo(input))

export const goIndex: Row = {
  name: 'first index of 10,000 Go files',
  measure: goStep('first'),
  against: 'reading them once',
  unavoidable: goStep('read'),
}

export const goIndexAgain: Row = {
  name: 'the same after 10 edits',
  measure: goStep('again'),
  against: 'the first index',
  unavoidable: goStep('first'),
}

export const goCalls: Row = {
  name: 'calls in Go files of 6,000 lines',
  measure: async () => readCalls(2000),
  against: 'of 3,000 lines',
  unavoidable: async () => readCalls(1000),
}

const NO_OTHER_FILES = new Set<string>()
let texts = 0

/** Reads ten files with three lines for each call. All texts are different, because the last one is cached. */
function readCalls(calls: number): void {
  const lines = Array.from({ length: calls }, (_, n) => `\tstore${n} := NewStore${n}(db)\n\tstore${n}.Place${n}(ctx)\n`)
  for (let n = 0; n < 10; n++) {
    const text = `package calls // ${texts++}\n\nfunc all() {\n${lines.join('\n')}}\n`
    goReader.callsIn?.('calls.go', text, text, NO_OTHER_FILES)
  }
}

/** Returns a repository with 10,000 Go files, which is created on the first call. */
export function goRepo({ folder }: BenchInput): string {
  const repo = join(folder, 'go')
  if (existsSync(repo)) return repo
  for (let n = 0; n < FILES; n++) {
    const folder = join(repo, `internal/part${Math.floor(n / 50)}`)
    if (n % 50 === 0) mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, `file${n}.go`), goFile(n))
  }
  writeFileSync(join(repo, 'go.mod'), 'module example.com/large\n')
  commitAll(repo)
  return repo
}

/** About 200 lines. */
function goFile(n: number): string {
  const functions = Array.from(
    { length: FUNCTIONS },
    (_, fn) => `func (s *Service${n}) Method${fn}(ctx context.Context, id string) error {
	order, err := s.orders.Find(ctx, id)
	if err != nil {
		return err
	}
	return s.orders.Save(ctx, order)
}`,
  )
  const head = `package part\n\nimport "context"\n\ntype Service${n} struct {\n\torders Repository\n}\n\n`
  return `${head}${functions.join('\n')}\n`
}
