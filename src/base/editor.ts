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

/**
 * Opens a folder, and a file in it, in the person's editor; gives the editor's command, or "the default app" when the
 * system shows the folder instead.
 */
export function openInEditor(folder: string, place?: Place): string {
  const chosen = readConfig().editor
  const editor =
    chosen === 'system' ? undefined : chosen || OFFERED_EDITORS.find(({ command }) => isInstalled(command))?.command
  if (editor) startProgram(editor, [folder, ...placeArguments(editor, place)])
  // Never the file itself: it may be a program of somebody's branch, which the system would run.
  else openFolder(place ? dirname(place.file) : folder)
  return editor ?? 'the default app'
}

/** How an editor is told to open a file at a line; one that we don't know opens it at the top. */
export function placeArguments(editor: string, place?: Place): string[] {
  if (!place) return []
  const { file, line } = place
  const known = EDITORS.find(({ command }) => command === basename(editor))
  if (line === undefined || !known) return [file]
  return [...(known.goto ? ['-g'] : []), `${file}:${line}`]
}
