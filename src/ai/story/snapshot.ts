import type { Story, StoryFile } from '../../../common/records/story.ts'
import { fileId } from '../../analysis/reading/map.ts'
import { sentence } from '../checks/lengths.ts'
import { repeatedWhys } from '../checks/whys.ts'
import { type ModelSettings, whereOf } from '../models/model-settings.ts'
import { type StoryRun, shownFiles } from './story-run.ts'

const SMALL_FILES = 2

export function snapshot(run: StoryRun, state: Story['state']): Story {
  const { settings, summary, code, files, errors, isSmall, isStale } = run
  const repeated = repeatedWhys(
    [...files.keys()].map((path) => [path, lineOf(run, path)] as const),
    summary?.why,
  )
  const places = new Map(run.waiting.map((path, at) => [path, run.writing.size + at]))
  const pendingOf = (path: string): Pick<StoryFile, 'pending'> => {
    if (state !== 'working') return {}
    if (run.writing.has(path)) return { pending: { state: 'writing' } }
    const ahead = places.get(path)
    return ahead === undefined ? {} : { pending: { state: 'queued', ahead } }
  }
  const skipped = code.length - shownFiles(run).length
  return {
    state,
    model: settings.model,
    fileModel: settings.fileModel,
    where: whoWrites(settings),
    ...(summary && {
      summary: sentence(summary.summary),
      ...(summary.why && { why: sentence(summary.why), whySource: summary.whySource }),
      ...(summary.bullets && { bullets: summary.bullets.map((each) => ({ ...each, text: sentence(each.text) })) }),
      summaryAt: summary.at,
      inputs: summary.inputs,
      ...(isStale && { summaryStale: true }),
    }),
    ...(isSmall && { smallFiles: code.slice(0, SMALL_FILES) }),
    files: [...files].map(([path, file]) => ({
      path,
      id: fileId(path),
      kind: file.kind,
      ...(file.fixed && { fixed: file.fixed }),
      ...textsOf(run, path, repeated.has(path)),
      ...(run.failed.has(path) && { failed: true }),
      ...pendingOf(path),
      affects: file.affects,
    })),
    ...(errors.length > 0 && { error: errors[0] }),
    ...(skipped > 0 && { skipped }),
  }
}

const lineOf = ({ lines, earlier }: StoryRun, path: string) => lines.get(path) ?? earlier.get(path)

function textsOf(run: StoryRun, path: string, isRepeated: boolean): Partial<StoryFile> {
  const line = lineOf(run, path)
  if (!line) return {}
  const { role, change, why, source, whyLink, at } = line
  return {
    ...(role && { role }),
    ...(change && { change: sentence(change) }),
    ...(why && !isRepeated && { why: sentence(why), ...(source ? { source } : { whyLink }) }),
    writtenAt: at,
    ...(!run.lines.has(path) && { stale: true }),
  }
}

function whoWrites({ local, baseUrl = '', token }: ModelSettings): string {
  if (local) return whereOf(baseUrl)
  return token ? 'Quillo AI' : 'OpenRouter'
}
