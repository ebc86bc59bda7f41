import { runDesktop } from './app.ts'
import { createElectronShell } from './shell/electron-shell.ts'

// Don't await this: Electron is only ready after this module has run.
void runDesktop(createElectronShell())
