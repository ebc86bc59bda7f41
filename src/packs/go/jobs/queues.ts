import { type EntryDefinition, type OpRule, type Pack, quoted } from '../../contract.ts'
import { memberName } from '../../shared/member-name.ts'
import { asynq as example } from '../examples/asynq.ts'
import { handlerRef } from '../handler-ref.ts'
import { withoutLongTexts } from '../reader.ts'

const ASYNQ = 'github.com/hibiken/asynq'
const TEMPORAL = 'go.temporal.io/sdk'
const CRON = 'github.com/robfig/cron'

const TASK = /\.Handle(?:Func)?\(\s*(?:"([^"/]+)"|([A-Za-z_][\w.]*))\s*,([^)]*)/
const RIVER = /^func \((?:\w+\s+)?\*?\w+\)\s+Work\(\s*\w+\s+context\.Context\s*,\s*\w+\s+\*river\.Job\[(\w+)\]/
const TEMPORAL_PART = /\.Register(Workflow|Activity)(?:WithOptions)?\(([^,)]*)/
const SCHEDULE = /\.AddFunc\(\s*"([^"]*)"\s*,([^)]*)/

/** Only finds constants of the same text. */
function constant(text: string, name: string): string | undefined {
  return new RegExp(`\\b${quoted(name)}(?:\\s+string)?\\s*=\\s*"([^"]*)"`).exec(text)?.[1]
}

function riverKind(text: string, args: string): string {
  const kind = new RegExp(
    `\\(\\s*(?:\\w+\\s+)?\\*?${quoted(args)}\\)\\s*Kind\\(\\)\\s*string\\s*\\{\\s*return\\s+"([^"]*)"`,
  )
  return kind.exec(text)?.[1] ?? args.replace(/Args$/, '')
}

type Found = Pick<EntryDefinition, 'root' | 'field' | 'handler'>
type Form = (line: string, text: string) => Found | undefined

const task: Form = (line, text) => {
  const [match, type, name = '', rest = ''] = TASK.exec(line) ?? []
  if (!match) return undefined
  const handler = handlerRef(rest.replace(/^\s*asynq\.HandlerFunc\(/, ''))
  return { root: 'Job', field: type ?? constant(text, memberName(name)) ?? name, ...(handler && { handler }) }
}

const river: Form = (line, text) => {
  const args = RIVER.exec(line)?.[1]
  return args ? { root: 'Job', field: riverKind(text, args) } : undefined
}

const temporal: Form = (line) => {
  const [, root = '', argument = ''] = TEMPORAL_PART.exec(line) ?? []
  const handler = handlerRef(argument)
  if (!handler) return undefined
  const field = memberName(handler)
  return { root, field, ...(/^[A-Z]/.test(field) && { handler }) }
}

const cron: Form = (line) => {
  const [match, schedule = '', rest = ''] = SCHEDULE.exec(line) ?? []
  if (!match) return undefined
  const handler = handlerRef(rest)
  return handler ? { root: 'Cron', field: memberName(handler), handler } : { root: 'Cron', field: schedule }
}

function entries(text: string): EntryDefinition[] {
  const forms = [
    ...(text.includes(`"${ASYNQ}"`) ? [task] : []),
    river,
    ...(text.includes(`"${TEMPORAL}`) ? [temporal] : []),
    ...(text.includes(`"${CRON}`) ? [cron] : []),
  ]
  return withoutLongTexts(text)
    .split('\n')
    .flatMap((line, index) => {
      const code = line.replace(/\/\/.*/, '')
      return forms.flatMap((form): EntryDefinition[] => {
        const found = form(code, text)
        return found ? [{ api: 'job', ...found, line: index + 1 }] : []
      })
    })
}

const ops: OpRule[] = [
  {
    kind: 'event',
    re: /\basynq\.NewTask\(\s*(?:"([^"]*)"|(\w+))/,
    target: (match) => `event:${match[1] ?? match[2]}`,
    verb: () => 'ENQUEUE',
  },
  {
    kind: 'event',
    re: /\.Insert(?:Many)?(?:Tx)?\(\s*\w+\s*,\s*(?:\w+\s*,\s*)?&?(?:\w+\.)?(\w+)Args\{/,
    target: (match) => `event:${match[1]}`,
    verb: () => 'ENQUEUE',
  },
  {
    kind: 'event',
    re: /\.ExecuteWorkflow\(\s*\w+\s*,[^,]*,\s*(?:"([^"]*)"|(?:\w+\.)?(\w+))/,
    target: (match) => `event:${match[1] ?? match[2]}`,
    verb: () => 'START',
  },
  {
    kind: 'event',
    // Clients for chats have a method `SendMessage`, too. A message that is created here has no name.
    re: /\b(\w+)\.(?:Publish|PublishMsg|WriteMessages|(?<=(?:[pP]roducer|[qQ]ueue|[kK]afka|sqs|SQS)\w*\.)SendMessage)\(\s*(?:(?:\w|[\w.]*(?:[cC]tx|[cC]ontext)[\w.()]*)\s*,\s*)?(?:"([\w.:-]+)"|&?(\w+)(?![\w.]*(?:\{|\s*,\s*&?[\w.]+\{)))?/,
    target: (match) => `event:${match[2] ?? match[3] ?? match[1]}`,
    verb: () => 'PUBLISH',
  },
]

export const goQueues: Pack = {
  id: 'go/jobs/queues',
  name: 'asynq, River, Temporal and cron',
  libraries: {
    [ASYNQ]: ['asynq', 'queue'],
    'github.com/riverqueue/river': ['River', 'queue'],
    [TEMPORAL]: ['Temporal', 'queue'],
    [CRON]: ['cron', 'queue'],
    'github.com/nats-io/nats.go': ['NATS', 'queue'],
    'github.com/segmentio/kafka-go': ['Kafka', 'queue'],
    'github.com/IBM/sarama': ['Kafka (sarama)', 'queue'],
    'github.com/rabbitmq/amqp091-go': ['RabbitMQ', 'queue'],
    'cloud.google.com/go/pubsub': ['Pub/Sub', 'queue'],
  },
  roles: [
    {
      layer: 'entry',
      registers: /\.Register(Workflow|Activity)\(|\*river\.Job\[|\bmux\.HandleFunc\(\s*("[^"/]*"|Type)/,
    },
  ],
  entries,
  entriesEre: '\\.Register(Workflow|Activity)\\(|\\.AddFunc\\(|\\*river\\.Job\\[|asynq\\.ServeMux',
  ops,
  example: { jobs: [example] },
}
