import type { JobsWriter } from '../../example-contract.ts'
import { pascal, serviceImports, serviceOf, snake } from '../../example-text.ts'
import { block, goFile, MODULE } from './app.ts'

const ASYNQ = 'github.com/hibiken/asynq'

export const asynq: JobsWriter = {
  name: 'asynq',
  key: ({ name }) => `Job ${snake(name)}`,
  files(context) {
    const { jobs } = context.spec
    if (!jobs.length) return new Map()
    const file = 'internal/jobs/jobs.go'
    const names = jobs.map(({ name }) => pascal(name))
    const lines = [
      ...jobs.map(({ name }) => `const Type${pascal(name)} = "${snake(name)}"`),
      '',
      ...block(
        'func Register(mux *asynq.ServeMux)',
        names.map((name) => `mux.HandleFunc(Type${name}, Handle${name})`),
      ),
      ...jobs.flatMap((job) =>
        block(`func Handle${pascal(job.name)}(ctx context.Context, t *asynq.Task) error`, [
          'var payload map[string]any',
          context.call(serviceOf(context, job)),
          'return nil',
        ]),
      ),
    ]
    return new Map([
      ['internal/queue/client.go', goFile('queue', [ASYNQ], ['var Client *asynq.Client'])],
      [file, goFile('jobs', ['context', ASYNQ, ...serviceImports(context, file, jobs)], lines)],
    ])
  },
  imports: () => [ASYNQ, `${MODULE}/internal/queue`],
  enqueue: ({ name }) => `queue.Client.Enqueue(asynq.NewTask("${snake(name)}", nil))`,
}
