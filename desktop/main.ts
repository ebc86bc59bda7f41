import { runDesktop } from './app.ts'
import { createElectronShell } from './shell/electron-shell.ts'

// Not awaited: the desktop is ready only after this module has run.
void runDesktop(createElectronShell())
