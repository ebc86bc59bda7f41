import { expect, test } from 'vitest'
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

test('accepts the options in the usage text, and any option from hooks of other versions', () => {
  for (const [, word, options] of usageText().matchAll(/^ {2}quillmap (\w+)(.*(?:\n {4}-.*)*)/gm)) {
    const named = options!.match(/--\w+/g) ?? []
    expect(() => checkOptions(findCommand(word!)!, [...named, '--port'])).not.toThrow()
  }
  for (const word of ['hook', 'notify']) expect(() => checkOptions(findCommand(word)!, ['--later', '-x'])).not.toThrow()
  expect(() => checkOptions(findCommand('scan')!, ['--json', '--later'])).toThrow('no option --later')
})
