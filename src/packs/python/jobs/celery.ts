import { once } from '../../../../common/once.ts'
import type { EntryDefinition, Pack } from '../../contract.ts'
import { codeOf } from '../../shared/code.ts'
import { parenthesesAt } from '../../shared/parentheses.ts'
import { celery as example } from '../examples/celery.ts'

// The tasks of these libraries are commands for developers, or the steps of a load test.
const OTHER_TASKS = String.raw`^(?:from|import)[ \t]+(?:invoke|fabric|locust)\b[\s\S]*`
const DECORATOR = new RegExp(
  String.raw`^[ \t]*@(?:(?:\w+\.)?(?:shared_task\w*|(?:db_)?(?:periodic_)?task|actor|(?:scheduled_)?job)|\w*scheduler\.(?:add|cron|every|interval|repeat|schedule)\w*)\b(?<!${OTHER_TASKS})`,
  'm',
)
const FUNCTION = /^\s*(?:async\s+)?def\s+(\w+)/
const NAME = /\b(?:actor_)?name\s*=\s*['"]([\w.:-]+)['"]/

/** Maximum number of lines between a decorator and its function. */
const REACH = 5
const LONGEST_DECORATOR = 30

function entries(text: string): EntryDefinition[] {
  if (!DECORATOR.test(text)) return []
  const lines = text.split('\n')
  const bare = once(() => codeOf(text, 'python').bare.split('\n'))
  return lines.flatMap((line, index): EntryDefinition[] => {
    // Documentation may contain examples.
    if (!DECORATOR.test(line) || !DECORATOR.test(bare()[index] ?? '')) return []
    const decorator = decoratorAt(lines, index)
    const below = lines.slice(index + decorator.length, index + decorator.length + REACH)
    const name = below.map((next) => FUNCTION.exec(next)?.[1]).find(Boolean)
    const field = NAME.exec(decorator.join('\n'))?.[1] ?? name
    return name && field ? [{ api: 'job', root: 'Job', field, line: index + 1 }] : []
  })
}

function decoratorAt(lines: readonly string[], index: number): string[] {
  const text = lines.slice(index, index + LONGEST_DECORATOR)
  const open = text[0]!.indexOf('(')
  const given = open === -1 ? undefined : parenthesesAt(text.join('\n'), open)?.all
  return text.slice(0, given?.split('\n').length ?? 1)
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
  roles: [
    { layer: 'entry', registers: DECORATOR },
    // The application's own queue
    { layer: 'entry', registers: /^[ \t]*@register_(?:\w+_)?task\w*\(/m },
  ],
  entries,
  example: { jobs: [example] },
}
