import { runDesktop } from '../../../desktop/app.ts'
import { readFacts } from './facts.ts'
import { createStandInShell } from './shell.ts'

// The desktop app on a machine without a desktop: lines of JSON say what it shows and what a person does.
await runDesktop(createStandInShell(readFacts(process.env.QUILLO_STANDIN)))
