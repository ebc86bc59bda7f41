import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, sep } from 'node:path'
import { perAgent } from '../../../common/agent-kinds.ts'
import { jsonIn, objectOrNone } from '../../../common/json-values.ts'
import type { AgentKind } from '../../../common/records/agents.ts'
import { createFileMemo } from '../../base/files/file-memo.ts'
import { realPath } from '../../base/files/paths.ts'
import { writeWhole } from '../../base/files/whole-file.ts'
import { home } from '../../base/state/home.ts'
import { readJson, writeJson } from '../../base/state/json-file.ts'

// These files belong to the user. Never write one that can't be parsed, and restore its exact text when disconnecting.

export type Settings = Record<string, unknown>

/** The text of a settings file before Quillo changed it, or null if there was no file. */
export interface Backup {
  file: string
  text: string | null
  /** The text that Quillo wrote, if it can't be computed again. */
  after?: string
}

/** Returns null if the file doesn't exist. */
export function readText(file: string): string | null {
  try {
    return readFileSync(file, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    throw error
  }
}

/** Returns an empty object if there is no text, and undefined if the text isn't a JSON object. */
export function parseSettings(text: string | null): Settings | undefined {
  return text?.trim() ? objectOrNone(jsonIn(text)) : {}
}

/** Like `parseSettings`, but throws an error for the user if the text isn't a JSON object. */
export function settingsIn(file: string, text: string | null): Settings {
  const settings = parseSettings(text)
  if (!settings) throw new Error(`${tilde(file)} isn't valid JSON; fix it first`)
  return settings
}

export const settingsText = (settings: Settings): string => JSON.stringify(settings, null, 2)

/**
 * Writes a settings file, or deletes it if `text` is null. Keeps symlinks, since many users link these files to a
 * dotfiles folder.
 */
export function writeText(file: string, text: string | null): void {
  if (text === null) {
    rmSync(file, { force: true })
  } else {
    mkdirSync(dirname(file), { recursive: true })
    writeWhole(realPath(file), text)
  }
}

/** Returns the backup only if it belongs to this file. */
export function readBackup(name: string, file: string): Backup | undefined {
  const backup = readJson<Partial<Backup>>(backupFile(name), {})
  return backup.file === file && backup.text !== undefined ? (backup as Backup) : undefined
}

export function writeBackup(name: string, backup: Backup): void {
  writeJson(backupFile(name), backup, { mode: 0o600 })
}

export function removeBackup(name: string): void {
  rmSync(backupFile(name), { force: true })
}

/** Abbreviates the home folder to "~". */
export function tilde(file: string): string {
  return file.startsWith(homedir() + sep) ? `~${file.slice(homedir().length)}` : file
}

// Cached, because every open page polls this, and one of the files can grow to many megabytes.
const held = createFileMemo<boolean>()

/** Returns for each kind of agent whether its file contains a text. */
export function filesHold(
  files: (kind: AgentKind) => string,
  words: (kind: AgentKind) => string,
): Record<AgentKind, boolean> {
  return perAgent((kind) => {
    const [file, text] = [files(kind), words(kind)]
    try {
      return held(file, () => readFileSync(file, 'utf8').includes(text), `${file} ${text}`) ?? false
    } catch {
      return false
    }
  })
}

const backupFile = (name: string) => join(home('hook-backups'), `${name}.json`)
