import type { OpRule, Pack } from '../contract.ts'

const verb = (match: RegExpExecArray) => (match[2] ?? '').toUpperCase()

const ops: OpRule[] = [
  {
    kind: 'event',
    re: /\b(\w*(?:queue|bus|pubsub|emitter|events|producer|topic|sqs|sns|kafka)\w*)\.(publish|emit|send|sendMessage|add|enqueue|produce)\(['"`]?([\w.:-]*)/i,
    target: (match) => `event:${match[3] || match[1]}`,
    verb,
  },
  {
    kind: 'cache',
    re: /\b(redis|cache|kv)\.(set|setex|del|hset|incr|expire|invalidate)\(['"`]?([\w:.-]*)/i,
    // What follows a colon is added when the code runs.
    target: (match) => `cache:${(match[3] || match[1] || '').replace(/:$/, ':*')}`,
    verb,
  },
]

export const effects: Pack = {
  id: 'shared/effects',
  name: 'Queues, events and caches',
  libraries: {
    redis: ['Redis', 'cache'],
    ioredis: ['Redis', 'cache'],
    bullmq: ['BullMQ', 'queue'],
    bull: ['Bull', 'queue'],
    kafkajs: ['Kafka', 'queue'],
    '@aws-sdk/client-sqs': ['SQS', 'queue'],
  },
  ops,
}
