import { runDesktop } from '../../../desktop/app.ts'
import { readFacts } from './facts.ts'
import { createStandInShell } from './shell.ts'

// Runs the desktop app without a desktop. It writes what it shows as lines of JSON, and reads the user's actions in the
// same way.
await runDesktop(createStandInShell(readFacts(process.env.QUILLO_STANDIN)))
