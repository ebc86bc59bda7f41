import type { OpRule, Pack } from '../contract.ts'

const verb = (match: RegExpExecArray) => (match[1] ?? '').toUpperCase()

// The patterns find the method first and then look back at its owner, because few lines call such a method. Go's `ctx`
// doesn't name a message.
const ops: OpRule[] = [
  {
    kind: 'event',
    re: /\.(publish|emit|send|sendMessage|enqueue|produce)\((?<=\b(\w*(?:queue|bus|pubsub|emitter|events|producer|topic|sqs|sns|kafka)\w*)\.\w+\()['"`]?((?!ctx\b|context\b|\w+=|[\w.]+\{)[\w.:-]*)?/i,
    target: (match) => `event:${match[3] || match[2]}`,
    verb,
  },
  {
    kind: 'cache',
    re: /\.(set|setex|del|hset|incr|expire|invalidate)\((?<=\b(redis|cache|kv)\.\w+\()(?:f(?=['"]))?['"`]?([\w:.-]*)/i,
    // The text after the colon is added at run time.
    target: (match) => `cache:${(match[3] || match[2] || '').replace(/:$/, ':*')}`,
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
