import { basename, dirname } from 'node:path'
import { EDITORS, OFFERED_EDITORS } from '../../common/editors.ts'
import { openFolder } from './programs/opener.ts'
import { startProgram } from './programs/programs.ts'
import { isInstalled } from './programs/search-path.ts'
import { readConfig } from './state/settings.ts'

export interface Place {
  file: string
  line?: number
}

/** Returns the editor's command, or "the default app" if the system's file manager opened the folder. */
export function openInEditor(folder: string, place?: Place): string {
  const chosen = readConfig().editor
  const editor =
    chosen === 'system' ? undefined : chosen || OFFERED_EDITORS.find(({ command }) => isInstalled(command))?.command
  if (editor) startProgram(editor, [folder, ...placeArguments(editor, place)])
  // Never open the file itself: the system would run it if it is a program from the branch.
  else openFolder(place ? dirname(place.file) : folder)
  return editor ?? 'the default app'
}

/** Unknown editors only get the file, without its line. */
export function placeArguments(editor: string, place?: Place): string[] {
  if (!place) return []
  const { file, line } = place
  const known = EDITORS.find(({ command }) => command === basename(editor))
  if (line === undefined || !known) return [file]
  return [...(known.goto ? ['-g'] : []), `${file}:${line}`]
}
