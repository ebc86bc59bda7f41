import { type EntryDefinition, lineAt, type Pack } from '../../contract.ts'
import { bullmq } from '../examples/bullmq.ts'

const QUOTE = '[\'"`]'
const QUEUE = `${QUOTE}([\\w:.-]+)${QUOTE}`
const ID = `${QUOTE}([\\w:./-]+)${QUOTE}`

const JOBS = [
  // A worker started from a script file is a thread, no job.
  `\\bnew\\s+Worker\\(\\s*(?!${QUOTE}[\\w:.-]+\\.[cm]?[jt]s${QUOTE})${QUEUE}`,
  `[bB]oss\\.work\\(\\s*${QUEUE}`,
  `\\bcreateFunction\\(\\s*\\{[^}]*?\\bid:\\s*${ID}`,
  `\\btask\\(\\s*\\{\\s*id:\\s*${ID}`,
  `\\.subscribe\\(\\s*\\{\\s*topics?:\\s*\\[?\\s*${QUEUE}`,
].map((form) => new RegExp(form, 'g'))

const WORKFLOWS =
  /^[ \t]*export\s+(?:async\s+function\s+(\w+)|const\s+(\w+)\s*=\s*(?:async\s*\(|[\w.]*[wW]orkflow\w*\())/gm

function entries(text: string): EntryDefinition[] {
  const found = (root: string, match: RegExpExecArray): EntryDefinition => ({
    api: 'job',
    root,
    field: match[1] ?? match[2] ?? '',
    line: lineAt(text, match.index),
  })
  const workflows = /\bfrom\s*['"]@temporalio\/workflow['"]/.test(text) ? [...text.matchAll(WORKFLOWS)] : []
  return [
    ...JOBS.flatMap((form) => [...text.matchAll(form)].map((match) => found('Job', match))),
    ...workflows.map((match) => found('Workflow', match)),
  ]
}

export const typescriptQueues: Pack = {
  id: 'typescript/jobs/queues',
  name: 'Queues and workflows',
  libraries: {
    '@temporalio/client': ['Temporal', 'queue'],
    '@temporalio/worker': ['Temporal', 'queue'],
    '@temporalio/workflow': ['Temporal', 'queue'],
    'pg-boss': ['pg-boss', 'queue'],
    inngest: ['Inngest', 'queue'],
    '@trigger.dev/sdk': ['Trigger.dev', 'queue'],
  },
  roles: [
    {
      layer: 'entry',
      registers:
        /\bnew\s+Worker\(\s*['"`]|\.work\(\s*['"`]|\bcreateFunction\(|\btask\(\s*\{\s*id\s*:|\.subscribe\(\s*\{\s*topics?\s*:/,
    },
  ],
  entries,
  example: { jobs: [bullmq] },
}
