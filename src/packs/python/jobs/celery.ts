import type { EntryDefinition, Pack } from '../../contract.ts'
import { celery as example } from '../examples/celery.ts'

const DECORATOR = /^\s*@(?:\w+\.)?(?:shared_task|task|actor|job)\b/
const FUNCTION = /^\s*(?:async\s+)?def\s+(\w+)/
const NAME = /\bname\s*=\s*['"]([\w.:-]+)['"]/

/** How far below its decorator a job's function may begin. */
const REACH = 5

function entries(text: string): EntryDefinition[] {
  const lines = text.split('\n')
  return lines.flatMap((line, index): EntryDefinition[] => {
    if (!DECORATOR.test(line)) return []
    const below = lines.slice(index + 1, index + 1 + REACH)
    const name = below.map((next) => FUNCTION.exec(next)?.[1]).find(Boolean)
    return name ? [{ api: 'job', root: 'Job', field: NAME.exec(line)?.[1] ?? name, line: index + 1 }] : []
  })
}

export const celery: Pack = {
  id: 'python/jobs/celery',
  name: 'Celery, Dramatiq and RQ',
  libraries: {
    celery: ['Celery', 'queue'],
    dramatiq: ['Dramatiq', 'queue'],
    rq: ['RQ', 'queue'],
    apscheduler: ['APScheduler', 'queue'],
  },
  roles: [{ layer: 'entry', registers: new RegExp(DECORATOR, 'm') }],
  entries,
  example: { jobs: [example] },
}
