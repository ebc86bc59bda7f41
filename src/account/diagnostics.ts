import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { arch, freemem, homedir, platform, release, totalmem } from 'node:os'
import { join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { attempt } from '../../common/attempt.ts'
import { readEnd } from '../base/files/file-part.ts'
import { hideSecrets } from '../base/secrets.ts'
import { home } from '../base/state/home.ts'

// The desktop app loads this module by itself when the engine hangs, so nothing here may need the engine.

const INTRO =
  'Quillo diagnostics. Contains logs and file paths; no code, diffs or comments. Keys and your home folder name are removed.'

/** The logs in the state folder, in the order of the report. `lines` is how many of the last lines to include. */
const LOGS = [
  { title: 'App events (crashes, freezes, page errors)', file: 'desktop.log', lines: 400 },
  { title: 'Engine log', file: 'server.log', lines: 1500 },
  { title: 'Agent hooks', file: 'hook.log', lines: 100 },
  { title: 'Updates (checks, downloads, installs)', file: 'updates.log', lines: 200 },
]
const MAX_LOG_BYTES = 2_000_000

// An app that still has the default name of its runtime uses that name for crash reports.
const CRASH_NAME = /quillmap|electron/i
const CRASH_DAYS = 7
const MAX_CRASHES = 3
const CRASH_LINES = 60

/** Patterns of keys in logs, in the order in which they are masked. `hideSecrets` detects many more. */
const KEYS: [pattern: RegExp, masked: string][] = [
  [/\b(?:sk|pk|ghp|gho|github_pat)[-_][\w-]{12,}/g, '[key]'],
  // No word boundary at the start, to match `access_token` and `sessionToken`, too.
  [/((?:bearer|token|authorization)["'\s:=]+)[\w.~+/-]{12,}/gi, '$1[key]'],
  // The closing quote may be missing, since long messages are cut before they are logged.
  [/"apiKey"\s*:\s*"[^"\\\n]*(?:\\.[^"\\\n]*)*"?/g, '"apiKey":"[key]"'],
]

/** Replaces the home folder with `~`, and masks keys. Masking a text twice changes nothing. */
export function redact(text: string, homeFolder = homedir()): string {
  let masked = text
  for (const spelling of spellings(homeFolder)) masked = masked.replaceAll(spelling, '~')
  for (const [pattern, replacement] of KEYS) masked = masked.replace(pattern, replacement)
  return hideSecrets(masked)
}

/** Returns the masked report. Reads only files, and ignores missing ones. */
export function diagnosticsReport(facts: Record<string, string>, now = new Date(), homeFolder = homedir()): string {
  const sections = [
    section('About', about(facts, now)),
    ...LOGS.map((log) => section(log.title, logEnd(home(log.file), log.lines, homeFolder))),
    section('macOS crash reports', crashReports(join(homeFolder, 'Library/Logs/DiagnosticReports'), now)),
  ]
  return redact(`${INTRO}\n\n${sections.join('\n\n')}\n`, homeFolder)
}

/** The beginning of the names of saved reports. */
export const REPORT_NAME = 'Quillo-diagnostics-'

/** Writes the report to the folder, which is created if necessary. Returns the path of the file. */
export function saveDiagnostics(folder: string, facts: Record<string, string>, now = new Date()): string {
  const minute = now.toISOString().slice(0, 16).replace(/[T:]/g, '-')
  const file = resolve(folder, `${REPORT_NAME}${minute}.txt`)
  const report = diagnosticsReport(facts, now)
  mkdirSync(folder, { recursive: true })
  writeFileSync(file, report)
  return file
}

function section(title: string, body: string): string {
  return `===== ${title} =====\n${body}`
}

function about(facts: Record<string, string>, now: Date): string {
  const gigabytes = (bytes: number) => `${Math.round(bytes / 1e9)} GB`
  const all = {
    generated: now.toISOString(),
    platform: `${platform()} ${release()} ${arch()}`,
    memory: `${gigabytes(freemem())} free of ${gigabytes(totalmem())}`,
    ...facts,
  }
  return Object.entries(all)
    .map(([key, value]) => `${key}: ${value}`)
    .join('\n')
}

/** Returns the forms in which logs contain the home folder. None for the root folder, which identifies no one. */
function spellings(homeFolder: string): string[] {
  const path = homeFolder.replace(/\/+$/, '')
  if (!path) return []
  // Stack traces contain URLs, and crash reports are JSON with escaped slashes.
  return [path, pathToFileURL(path).pathname, path.replaceAll('/', '\\/')]
}

function logEnd(file: string, lines: number, homeFolder: string): string {
  const end = attempt(() => readEnd(file, MAX_LOG_BYTES))
  if (!end) return '(no log yet)'
  // Mask the text before selecting lines: the word that identifies a key may be on the line before it.
  const masked = redact(end.text, homeFolder)
  // The first line may start with the rest of a key or of the home folder, which no pattern would match.
  const whole = end.isCut ? masked.replace(/^[^\n]*\n?/, '') : masked
  const shown = whole.split('\n').slice(-lines).join('\n').trim()
  return shown || (end.isCut ? '(the last line is too long to show)' : '(empty)')
}

function crashReports(folder: string, now: Date): string {
  const names = attempt(() => readdirSync(folder))
  if (!names) return '(none)'
  const oldest = now.getTime() - CRASH_DAYS * 24 * 60 * 60 * 1000
  const reports = names
    .filter((name) => CRASH_NAME.test(name))
    .map((name) => ({ name, changed: attempt(() => statSync(join(folder, name)).mtimeMs) ?? 0 }))
    .filter(({ changed }) => changed >= oldest)
    .sort((a, b) => b.changed - a.changed)
    .slice(0, MAX_CRASHES)
    .flatMap(({ name }) => attempt(() => `--- ${name}\n${firstLines(join(folder, name))}`) ?? [])
  return reports.join('\n\n') || '(none in the last week)'
}

function firstLines(file: string): string {
  return readFileSync(file, 'utf8').split('\n', CRASH_LINES).join('\n').trimEnd()
}
