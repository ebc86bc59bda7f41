import type { JobsWriter } from '../../example-contract.ts'
import { serviceImports, serviceOf, snake, text } from '../../example-text.ts'
import { definition } from './app.ts'

const TASKS = 'app/tasks.py'
const QUEUE_IMPORT = 'from app.queue import celery'

export const celery: JobsWriter = {
  name: 'Celery',
  key: ({ name }) => `Job ${snake(name)}`,
  files(context) {
    const { jobs } = context.spec
    if (!jobs.length) return new Map()
    const queue = text(
      'import os',
      '',
      'from celery import Celery',
      '',
      'celery = Celery("shop", broker=os.environ["BROKER_URL"])',
    )
    const tasks = jobs.flatMap((job) =>
      definition(
        [`@celery.task(name="${snake(job.name)}")`, `def run_${snake(job.name)}(payload=None):`],
        [context.call(serviceOf(context, job))],
      ),
    )
    return new Map([
      ['app/queue.py', queue],
      [TASKS, text(QUEUE_IMPORT, serviceImports(context, TASKS, jobs), tasks)],
    ])
  },
  imports: () => [QUEUE_IMPORT],
  // By name, because the tasks import the services that send them.
  enqueue: ({ name }) => `celery.send_task("${snake(name)}", [payload])`,
}
