import { appCommands } from './groups/app.ts'
import { changeCommands } from './groups/change.ts'
import type { Command } from './groups/command.ts'
import { projectCommands } from './groups/project.ts'
import { reviewCommands } from './groups/review.ts'
import { viewCommands } from './groups/view.ts'
import { walkthroughCommands } from './groups/walkthrough.ts'

export interface PaletteCommand extends Command {
  group: string
}

/** Returns the commands that are currently available, in the order of their groups. */
export function paletteCommands(): PaletteCommand[] {
  const groups = {
    Review: reviewCommands(),
    Walkthrough: walkthroughCommands(),
    View: viewCommands(),
    Change: changeCommands(),
    Project: projectCommands(),
    App: appCommands(),
  }
  return Object.entries(groups).flatMap(([group, commands]) =>
    commands.filter(({ when = true }) => when).map((command) => ({ ...command, group })),
  )
}
