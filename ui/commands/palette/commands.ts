import { appCommands } from './groups/app.ts'
import { changeCommands } from './groups/change.ts'
import type { Command } from './groups/command.ts'
import { projectCommands } from './groups/project.ts'
import { reviewCommands } from './groups/review.ts'
import { viewCommands } from './groups/view.ts'
import { walkthroughCommands } from './groups/walkthrough.ts'

/** A command with the name of its group. */
export interface PaletteCommand extends Command {
  group: string
}

/** The commands that make sense at the moment, in the order of their table. */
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
