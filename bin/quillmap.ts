#!/usr/bin/env node
import { Refusal } from '../src/base/refusal.ts'
import { readArgs } from '../src/cli/arguments/args.ts'
import { cleanOutput } from '../src/cli/clean-output.ts'
import { checkOptions, findCommand, usageText } from '../src/cli/commands.ts'

cleanOutput()
const args = readArgs(process.argv.slice(2), process.env)
const command = findCommand(args.command)
try {
  if (command) {
    checkOptions(command, args)
    await command.run(args)
  } else if (args.command === 'help') console.log(usageText())
  else throw new Refusal(`Quillo has no command "${args.command}". \`quillmap help\` lists them.`)
} catch (error) {
  console.error(describe(error))
  // A failed command may have left timers or servers that would keep the process alive.
  process.exit(1)
}

/** Returns the message for the user. Unexpected errors are followed by their stack trace. */
function describe(error: unknown): string {
  if (!(error instanceof Error)) return String(error)
  if (error instanceof Refusal || isOfSystem(error) || isOfSystem(error.cause)) return error.message
  const trace = error.stack?.match(/^ {4}at .*/ms)?.[0]
  return trace ? `${error.message}\n${trace}` : error.message
}

/** Whether the system refused something, such as writing to a full disk, which isn't a bug. */
function isOfSystem(error: unknown): boolean {
  return error instanceof Error && 'syscall' in error
}
