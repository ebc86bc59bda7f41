import { scratchHome } from './scratch.ts'

// No test may read or change the state or the git configuration of the person who runs it.
scratchHome()
