import { expect, test } from 'vitest'
import { readArgs } from './arguments/args.ts'
import { checkOptions, findCommand, usageText } from './commands.ts'

test('lists every command in lines that fit in a terminal', () => {
  const lines = usageText().split('\n')
  expect(lines.filter((line) => line.length > 80)).toEqual([])
  const commands = lines.flatMap((line) => /^ {2}quillmap (\w+)/.exec(line)?.[1] ?? [])
  expect(commands.join(' ')).toBe(
    'up add review hooks service notify diagnostics demo profile scan analyze export comments resolve reply share ask open account',
  )
  expect(usageText()).toContain(`
  quillmap ask [repo] --question "..." --option "A"
    --option "B[::what it means]" [--multi]
      ask the reviewer to choose; repeat --question for more (agents run this)
`)
})

test('accepts the options in the usage text, those that agents add, and any option from hooks of other versions', () => {
  const check = (word: string, ...words: string[]) => checkOptions(findCommand(word)!, readArgs([word, ...words], {}))
  for (const [, word, options] of usageText().matchAll(/^ {2}quillmap (\w+)(.*(?:\n {4}-.*)*)/gm)) {
    const named = options!.match(/--\w+/g) ?? []
    expect(() => check(word!, ...named.map((name) => `${name}=1`), '--port', '1')).not.toThrow()
  }
  for (const word of ['resolve', 'reply']) expect(() => check(word, '1a', '--file', 'a.ts:1')).not.toThrow()
  for (const word of ['hook', 'notify']) expect(() => check(word, '--later', '-x')).not.toThrow()
  expect(() => check('scan', '--json', '--later')).toThrow('no option --later')
  expect(() => check('resolve', '1a', '--note', '--force is gone')).toThrow('Write --note="…"')
})
