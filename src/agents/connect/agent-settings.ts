import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, sep } from 'node:path'
import { perAgent } from '../../../common/agent-kinds.ts'
import { objectOrNone } from '../../../common/json-values.ts'
import type { AgentKind } from '../../../common/records/agents.ts'
import { createFileMemo } from '../../base/files/file-memo.ts'
import { realPath } from '../../base/files/paths.ts'
import { writeWhole } from '../../base/files/whole-file.ts'
import { home } from '../../base/state/home.ts'
import { readJson, writeJson } from '../../base/state/json-file.ts'

// The agents' settings belong to the person: a file that isn't understood is never written, and what stood in it before us
// comes back to the letter.

export type Settings = Record<string, unknown>

/** What stood in a settings file before we changed it; null when it wasn't there. */
export interface Backup {
  file: string
  text: string | null
  /** What we made of it, where that can't be worked out again. */
  after?: string
}

/** The file's text; null when there is none. */
export function readText(file: string): string | null {
  try {
    return readFileSync(file, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    throw error
  }
}

/** The object that a settings text holds, empty for no text; undefined when it holds none. */
export function parseSettings(text: string | null): Settings | undefined {
  if (!text?.trim()) return {}
  try {
    return objectOrNone(JSON.parse(text))
  } catch {
    return undefined
  }
}

/** The same; throws a sentence for the person when it holds none. */
export function settingsIn(file: string, text: string | null): Settings {
  const settings = parseSettings(text)
  if (!settings) throw new Error(`${tilde(file)} isn't valid JSON; fix it first`)
  return settings
}

export const settingsText = (settings: Settings): string => JSON.stringify(settings, null, 2)

/** Writes the file where it really lies, for it is often a link into a folder of dotfiles; null takes it away. */
export function writeText(file: string, text: string | null): void {
  if (text === null) {
    rmSync(file, { force: true })
  } else {
    mkdirSync(dirname(file), { recursive: true })
    writeWhole(realPath(file), text)
  }
}

/** The backup of this name if it is of this file. */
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

/** A path as people write it, with "~" for their home folder. */
export function tilde(file: string): string {
  return file.startsWith(homedir() + sep) ? `~${file.slice(homedir().length)}` : file
}

// Every open page asks all the time, and one of the files grows to many megabytes.
const held = createFileMemo<boolean>()

/** For each kind of agent, whether its file, there or not, holds a text. */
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
