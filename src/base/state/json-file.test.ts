import { execFileSync, spawn } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  lutimesSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
} from 'node:fs'
import { join } from 'node:path'
import { buildSync } from 'esbuild'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scratchFolder, writeFiles } from '../../../test/support/scratch.ts'
import { runProgram } from '../programs/programs.ts'
import { isLocked } from './file-lock.ts'
import { changeJson, readJson, writeJson } from './json-file.ts'

const modeOf = (file: string) => statSync(file).mode & 0o777

test('returns the start value if a file is missing, empty, broken or of another kind', () => {
  const folder = scratchFolder()
  writeFiles(folder, { 'empty.json': '', 'broken.json': '{"a": 1,', 'list.json': '[1]', 'null.json': 'null' })
  const start = { a: 0 }
  for (const name of ['missing', 'empty', 'broken', 'list', 'null', 'broken.json/below']) {
    expect(readJson(join(folder, `${name}.json`), start)).toBe(start)
  }
  expect(readJson(join(folder, 'list.json'), [])).toEqual([1])
})

test.skipIf(process.platform === 'win32')('ignores pipes, which may never end', () => {
  const pipe = join(scratchFolder(), 'pipe.json')
  execFileSync('mkfifo', [pipe])
  const writer = spawn('sh', ['-c', `echo '{"a":1}' > '${pipe}'`])
  onTestFinished(() => void writer.kill())
  expect(readJson(pipe, {})).toEqual({})
})

test('caches a file until it changes', () => {
  const folder = scratchFolder()
  const file = join(folder, 'a.json')
  const writtenAt = (text: string, seconds: number) => {
    writeFiles(folder, { 'a.json': text })
    utimesSync(file, seconds, seconds)
  }
  writtenAt('{"a":1}', 1000)
  const first = readJson(file, {})
  expect(readJson(file, {})).toBe(first)
  writtenAt('{"a":2}', 1000.001)
  expect(readJson(file, {})).toEqual({ a: 2 })
  // Two quick writes may get the same timestamp, so new files aren't cached yet.
  for (let a = 0; a < 50; a++) {
    writeFiles(folder, { 'a.json': JSON.stringify({ a: a % 10 }) })
    expect(readJson(file, {})).toEqual({ a: a % 10 })
  }
})

test('creates the folder, sets or keeps the mode, and leaves no other files behind', () => {
  const folder = join(scratchFolder(), 'new', 'folder')
  const file = join(folder, 'a.json')
  writeJson(file, { a: 1 }, { indent: 2 })
  expect(readFileSync(file, 'utf8')).toBe('{\n  "a": 1\n}')
  chmodSync(file, 0o644)
  writeJson(file, { secret: 1 }, { mode: 0o600 })
  expect(modeOf(file)).toBe(0o600)
  changeJson(file, { secret: 0 }, () => ({ secret: 2 }))
  expect(modeOf(file)).toBe(0o600)
  expect(readFileSync(file, 'utf8')).toBe('{"secret":2}')
  // More than the process's umask allows for new files.
  chmodSync(file, 0o666)
  writeJson(file, { a: 2 })
  expect(modeOf(file)).toBe(0o666)
  expect(readdirSync(folder)).toEqual(['a.json'])
  expect(() => writeJson(join(file, 'below.json'), 1)).toThrow(/^Couldn't write .*below\.json: /)
})

test.each([
  ['writeJson', '{"a": 5,}', (file: string) => writeJson(file, { a: 1 })],
  ['changeJson', '{"a": 5,}', (file: string) => changeJson(file, { a: 0 }, () => ({ a: 1 }))],
  ['changeJson', '["of another kind"]', (file: string) => changeJson(file, { a: 0 }, () => ({ a: 1 }))],
])('%s keeps a copy of a file that is unusable before replacing it: %s', (_name, text, write) => {
  const folder = scratchFolder()
  const file = join(folder, 'a.json')
  writeFiles(folder, { 'a.json': text, 'mine.txt': 'mine' })
  symlinkSync(join(folder, 'mine.txt'), `${file}.broken`)
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  write(file)
  expect(warn.mock.lastCall?.[0]).toContain(`${file}.broken`)
  expect(readJson(file, {})).toEqual({ a: 1 })
  expect(readFileSync(`${file}.broken`, 'utf8')).toBe(text)
  expect(readFileSync(join(folder, 'mine.txt'), 'utf8')).toBe('mine')
})

test('changes a copy of the value, and writes it only if it differs', () => {
  const file = join(scratchFolder(), 'a.json')
  const start: { list: number[] } = { list: [] }
  changeJson(file, start, (value) => value)
  expect(existsSync(file)).toBe(false)
  const changed = changeJson(file, start, (value) => {
    value.list.push(1)
    return value
  })
  expect([changed, start, readJson(file, start)]).toEqual([{ list: [1] }, { list: [] }, { list: [1] }])

  const before = statSync(file).ino
  changeJson(file, start, (value) => ({ ...value }), { indent: 2 })
  expect(statSync(file).ino).toBe(before)
  expect(() =>
    changeJson(file, start, () => {
      throw new Error('no')
    }),
  ).toThrow('no')
  expect(existsSync(`${file}.lock`)).toBe(false)
})

/** Bundles a program that can import the modules of this folder. */
function program(code: string): string {
  const outfile = join(scratchFolder(), 'program.mjs')
  const stdin = { contents: code, resolveDir: import.meta.dirname }
  buildSync({ stdin, bundle: true, platform: 'node', format: 'esm', outfile })
  return outfile
}

test('repeats a change if another process has taken over the lock', async () => {
  const folder = scratchFolder()
  const [file, asleep] = [join(folder, 'list.json'), join(folder, 'asleep')]
  const code = `
    import { existsSync, writeFileSync } from 'node:fs'
    import { changeJson } from './json-file.ts'
    const [file, asleep] = process.argv.slice(2)
    let hasSlept = false
    changeJson(file, [], (list) => {
      if (!hasSlept) writeFileSync(asleep, '')
      while (existsSync(asleep)) hasSlept = true
      return [...list, 'sleeper']
    })`
  const sleeper = runProgram(process.execPath, [program(code), file, asleep])
  await expect.poll(() => existsSync(asleep)).toBe(true)
  utimesSync(`${file}.lock`, 1000, 1000)
  changeJson<string[]>(file, [], (list) => [...list, 'other'])
  rmSync(asleep)
  expect((await sleeper).reason).toBe('')
  expect(readJson(file, [])).toEqual(['other', 'sleeper'])
  expect(readdirSync(folder)).toEqual(['list.json'])
})

test('loses no concurrent changes, even if a process dies while holding the lock', async () => {
  const code = `
    import { hostname } from 'node:os'
    import { writeFileSync } from 'node:fs'
    import { changeJson } from './json-file.ts'
    const file = process.argv[2]
    for (let n = 0; n < 100; n++) {
      changeJson(file, { count: 0 }, (value) => ({ count: value.count + 1 }))
      // Now and then a process dies while holding the lock.
      if (n % 10 === 0) try { writeFileSync(file + '.lock', '999999999 ' + hostname() + ' ' + process.pid + n, { flag: 'wx' }) } catch {}
    }`
  const file = join(scratchFolder(), 'count.json')
  const count = program(code)
  const runs = await Promise.all([1, 2, 3, 4].map(() => runProgram(process.execPath, [count, file])))
  expect(runs.map((run) => run.reason)).toEqual(['', '', '', ''])
  expect(readJson(file, {})).toEqual({ count: 400 })
})

test('takes over a lock from another host only once it is old', () => {
  const folder = scratchFolder()
  const file = join(folder, 'a.json')
  // The process isn't running here, but may be running there.
  writeFiles(folder, { 'a.json.lock': '999999999 another-host ../../x' })
  expect(isLocked(`${file}.lock`)).toBe(true)
  utimesSync(`${file}.lock`, 1000, 1000)
  expect(changeJson(file, { a: 0 }, () => ({ a: 1 }))).toEqual({ a: 1 })
  symlinkSync('/no/such', `${file}.lock`)
  lutimesSync(`${file}.lock`, 1000, 1000)
  expect(changeJson(file, { a: 0 }, () => ({ a: 2 }))).toEqual({ a: 2 })
  expect(readdirSync(folder)).toEqual(['a.json'])
})
