import type { JobsWriter } from '../../example-contract.ts'
import { serviceImports, serviceOf, text } from '../../example-text.ts'
import { importLine } from './app.ts'

const QUEUE = 'src/queue.ts'
const WORKERS = 'src/workers.ts'

export const bullmq: JobsWriter = {
  name: 'BullMQ',
  key: ({ name }) => `Job ${name}`,
  files(context) {
    const { jobs } = context.spec
    if (!jobs.length) return new Map()
    const workers = jobs.map((job) => {
      const call = `${serviceOf(context, job).name}(job.data)`
      return `export const ${job.name}Worker = new Worker('${job.name}', async job => ${call});`
    })
    return new Map([
      [QUEUE, text("import { Queue } from 'bullmq';", '', "export const jobsQueue = new Queue('jobs');")],
      [WORKERS, text("import { Worker } from 'bullmq';", serviceImports(context, WORKERS, jobs), '', workers)],
    ])
  },
  imports: (file) => [importLine(file, 'jobsQueue', QUEUE)],
  enqueue: ({ name }) => `await jobsQueue.add('${name}', input);`,
}
