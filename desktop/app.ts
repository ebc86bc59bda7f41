import type { Shell } from './shell.ts'

/** What people read as the app's name. */
export const NAME = 'Quillo'

/** The whole app, on the shell that it is given. */
export async function runDesktop(shell: Shell): Promise<void> {
  if (!(await shell.lockInstance(() => {}))) return shell.quit()
  shell.setNames('quillmap', NAME)
  await shell.ready()
  shell.setMenu([])
}
