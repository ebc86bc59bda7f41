import { once } from '../../../../common/once.ts'
import { type EntryDefinition, lineAt, type OpRule, type Pack, quoted } from '../../contract.ts'
import { codeOf } from '../../shared/code.ts'
import { memberName } from '../../shared/member-name.ts'
import { bullmq } from '../examples/bullmq.ts'

const QUOTE = '[\'"`]'
const QUEUE = `${QUOTE}([\\w:.-]+)${QUOTE}`
const ID = `${QUOTE}([\\w:./-]+)${QUOTE}`

const JOBS = [
  // A worker with a script file is a thread, not a job.
  `\\bnew\\s+Worker(?:<[^()]{0,500}>)?\\(\\s*(?!${QUOTE}[\\w:.-]+\\.[cm]?[jt]s${QUOTE})${QUEUE}`,
  `[bB]oss\\.work\\(\\s*${QUEUE}`,
  `\\bcreateFunction\\(\\s*\\{[^{}]*?\\bid:\\s*${ID}`,
  `\\btask\\(\\s*\\{\\s*id:\\s*${ID}`,
  `\\.subscribe\\(\\s*\\{\\s*topics?:\\s*\\[?\\s*${QUEUE}`,
].map((form) => new RegExp(form, 'g'))

// `new Worker(EMAILS, send)`, where the queue's name is defined elsewhere
const NAMED_WORKERS = /\bnew\s+Worker(?:<[^()]{0,500}>)?\(\s*([A-Z]\w*(?:\.\w+)*)\s*,/g

const WORKFLOWS =
  /^[ \t]*export\s+(?:async\s+function\s+(\w+)|const\s+(\w+)\s*=\s*(?:async\s*\(|[\w.]*[wW]orkflow\w*\())/gm

// NestJS has a class for each queue, and a method for each schedule.
const PROCESSOR =
  /^[ \t]*@Processor\(\s*(?:\{[^{}]*?\bname:\s*)?(?:['"`]([\w:.-]+)['"`]|(?:\w+\.)*(\w+))(?:(?!^[ \t]*@Processor)[\s\S])*?^[ \t]*(?:export\s+)?class\s[^{]*\{/gm
const SCHEDULED =
  /^[ \t]*@Cron\((?:[^()]|\([^()]*\))*\)\s*(?:@[\s\S]*?\)\s*)?(?:(?:public|protected|private)\s+)?(?:async\s+)?(\w+)\(/gm

function nestJobs(text: string): EntryDefinition[] {
  if (!/@(?:Processor|Cron)\(/.test(text)) return []
  const processors = Array.from(
    text.matchAll(PROCESSOR),
    ({ 0: all, 1: queue, 2: constant = '', index }): EntryDefinition => {
      const open = index + all.length - 1
      const end = lineAt(text, codeOf(text, 'script').pair.get(open) ?? text.length) + 1
      return { api: 'job', root: 'Job', field: queue ?? constant, line: lineAt(text, open), end }
    },
  )
  const schedules = Array.from(
    text.matchAll(SCHEDULED),
    ({ 0: all, 1: field = '', index }): EntryDefinition => ({
      api: 'job',
      root: 'Cron',
      field,
      line: lineAt(text, index + all.search(/\S/)),
    }),
  )
  return [...processors, ...schedules]
}

function entries(text: string): EntryDefinition[] {
  const code = once(() => codeOf(text, 'script').bare)
  // Comments and strings may contain examples.
  const isCode = ({ index }: RegExpExecArray) => code()[index] === text[index]
  const found = (root: string, match: RegExpExecArray): EntryDefinition => ({
    api: 'job',
    root,
    field: match[1] ?? match[2] ?? '',
    line: lineAt(text, match.index),
  })
  const nameOf = (constant: string) =>
    new RegExp(`\\b${quoted(memberName(constant))}\\s*[:=]\\s*${QUEUE}`).exec(text)?.[1] ?? constant
  const workers = /['"]bullmq['"](?<=(?:\bfrom\s*|\brequire\()['"]bullmq['"])/.test(text)
    ? [...text.matchAll(NAMED_WORKERS)]
    : []
  const workflows = /['"]@temporalio\/workflow['"](?<=\bfrom\s*['"][^'"]*['"])/.test(text)
    ? [...text.matchAll(WORKFLOWS)]
    : []
  return [
    ...JOBS.flatMap((form) => [...text.matchAll(form)].filter(isCode).map((match) => found('Job', match))),
    ...workers.filter(isCode).map((match) => ({ ...found('Job', match), field: nameOf(match[1] ?? '') })),
    ...workflows.filter(isCode).map((match) => found('Workflow', match)),
    ...nestJobs(text),
  ]
}

const ops: OpRule[] = [
  {
    kind: 'event',
    // A queue of functions runs them itself, and sets have this method, too.
    // With a single argument, that is the data.
    re: /\.add\((?<=\b(\w*queue)\.add\()\s*(?!async\b|function\b|\(|\w+\s*=>)(?:['"`]?([\w.:-]+)(?=['"`]|\s*,))?/i,
    target: (match) => `event:${match[2] || match[1]}`,
    verb: () => 'ADD',
  },
]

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
    // BullMQ: `async (job: Job<Order>) => {`, `async process(job: Job<Order>) {`
    { layer: 'entry', handles: /\basync\s*(?:process\s*)?\(\s*job\s*:\s*Job\b/ },
    {
      layer: 'entry',
      registers:
        /^[ \t]*@Processor\(|\bnew\s+Worker\(\s*['"`]|\.work\(\s*['"`]|\bcreateFunction\(|\btask\(\s*\{\s*id\s*:|\.subscribe\(\s*\{\s*topics?\s*:/m,
    },
  ],
  entries,
  ops,
  example: { jobs: [bullmq] },
}
