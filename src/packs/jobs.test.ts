import { expect, test } from 'vitest'
import type { Pack } from './contract.ts'
import { goQueues } from './go/jobs/queues.ts'
import { celery } from './python/jobs/celery.ts'
import { typescriptQueues } from './typescript/jobs/queues.ts'

const ASYNQ = 'import "github.com/hibiken/asynq"\n'
const TEMPORAL = 'import "go.temporal.io/sdk/worker"\n'
const CRON = 'import "github.com/robfig/cron/v3"\n'
const WORKFLOW = "import { sleep } from '@temporalio/workflow'\n"

test.each<[Pack, string, ...string[]]>([
  [
    goQueues,
    `${ASYNQ}const TypeWelcome = "email:welcome"\nmux.HandleFunc(TypeWelcome, h.Welcome)`,
    '3 Job email:welcome h.Welcome',
  ],
  [goQueues, `${ASYNQ}mux.Handle("email:welcome", asynq.HandlerFunc(h.Welcome))`, '2 Job email:welcome h.Welcome'],
  [goQueues, `${ASYNQ}mux.HandleFunc(tasks.TypeWelcome, h.Welcome)`, '2 Job tasks.TypeWelcome h.Welcome'],
  [goQueues, 'mux.HandleFunc("email:welcome", h.Welcome)'],
  [goQueues, 'func (w *Mailer) Work(ctx context.Context, job *river.Job[SendEmailArgs]) error {', '1 Job SendEmail'],
  [
    goQueues,
    'func (SendArgs) Kind() string { return "send" }\nfunc (w *Mailer) Work(ctx context.Context, job *river.Job[SendArgs]) error {',
    '2 Job send',
  ],
  [goQueues, `${TEMPORAL}w.RegisterWorkflow(workflows.Order)`, '2 Workflow Order workflows.Order'],
  [goQueues, `${TEMPORAL}w.RegisterActivity(acts.sendEmail)`, '2 Activity sendEmail'],
  [goQueues, `${TEMPORAL}w.RegisterActivity(&Activities{})`],
  [goQueues, `${TEMPORAL}/*\nw.RegisterActivity(acts.sendEmail)\n*/`],
  [goQueues, `${CRON}c.AddFunc("@daily", jobs.Cleanup)`, '2 Cron Cleanup jobs.Cleanup'],
  [goQueues, `${CRON}c.AddFunc("*/5 * * * *", func() {`, '2 Cron */5 * * * *'],
  [celery, '@shared_task\ndef expire_points():', '1 Job expire_points'],
  [celery, '@app.task(name="billing.charge")\ndef charge():', '1 Job billing.charge'],
  [celery, '@scheduler.add(every(1).hours, name="expire-orders")\n@timed\ndef expire():', '1 Job expire-orders'],
  [celery, '@dramatiq.actor\n@timed\n\nasync def send():', '1 Job send'],
  [celery, '@actor(\n  actor_name="mail.send",\n  max_retries=1,\n\n\n)\n@timed\nasync def send():', '1 Job mail.send'],
  [celery, '@app.task\n\n\n\n\n\ndef late():'],
  [celery, '@celery.periodic_task(run_every=crontab())\ndef expire():', '1 Job expire'],
  [celery, 'from invoke import task\n\n@task\ndef build(c):'],
  [celery, 'def run():\n    """\n    @app.task\n    def example():\n    """'],
  [typescriptQueues, "new Worker('emails', processor)", '1 Job emails'],
  [typescriptQueues, "new Worker<Email, void>('emails', processor)", '1 Job emails'],
  [typescriptQueues, "import { Worker } from 'bullmq'\nnew Worker(Queues.EMAILS, processor)", '2 Job Queues.EMAILS'],
  [typescriptQueues, "require('bullmq')\nconst MAIL = 'emails'\nnew Worker(MAIL, processor)", '3 Job emails'],
  [typescriptQueues, "new Worker('resize.mjs')"],
  [typescriptQueues, "\nboss.work('invoice-send', handler)", '2 Job invoice-send'],
  [typescriptQueues, "inngest.createFunction({ name: 'Sync', id: 'sync-orders' }, x)", '1 Job sync-orders'],
  [typescriptQueues, "schedules.task({\n  id: 'nightly',", '1 Job nightly'],
  [typescriptQueues, "const EXAMPLE = `task({ id: 'example' })` // new Worker('old', run)"],
  [typescriptQueues, "consumer.subscribe({ topics: ['orders'] })", '1 Job orders'],
  [
    typescriptQueues,
    `${WORKFLOW}export async function order() {}\nexport const pay = defineWorkflow(x)\nexport const two = 2`,
    '2 Workflow order',
    '3 Workflow pay',
  ],
  [typescriptQueues, 'export async function order() {}'],
  [
    typescriptQueues,
    "@Processor('emails', { concurrency: 2 })\nexport class Emails extends WorkerHost {\n  async process() {}\n}",
    '2 Job emails',
  ],
  [typescriptQueues, '  @Cron(CronExpression.EVERY_HOUR)\n  async renew() {}', '1 Cron renew'],
])('$0.name: %s', (pack, text, ...jobs) => {
  const found = pack.entries?.(text, 'jobs')
  expect(
    found?.map(({ line, root, field, handler }) => [line, root, field, handler].filter(Boolean).join(' ')),
  ).toEqual(jobs)
})
