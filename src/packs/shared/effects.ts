import type { OpRule, Pack } from '../contract.ts'

const verb = (match: RegExpExecArray) => (match[1] ?? '').toUpperCase()

const ARGUMENT = String.raw`(?:new\s+([\w.]+)|((?:f(?=['"]))?['"\`]?)([\w.:-]*)(\$?\{|['"]\s*\+|[(=]|))`

/** Returns the name of a message or a key, if the argument contains it, and otherwise that of the object. */
function nameIn([, , owner = '', type, quote = '', name = '', rest = '']: RegExpExecArray): string {
  // `publish(new OrderPlaced(order))`
  if (type) return type
  const isOpen = /[{+]/.test(rest)
  if (quote) return name ? name + (isOpen || name.endsWith(':') ? '*' : '') : owner
  // `key(id)`, `Order{`, `retries=3`, `ctx`
  return !name || rest || /(?:ctx|context|\.)$/i.test(name) ? owner : name
}

// The patterns find the method first and then look back at its owner, because few lines call such a method.
const ops: OpRule[] = [
  {
    kind: 'event',
    re: new RegExp(
      String.raw`\.(publish|emit|send|sendMessage|enqueue|produce)\((?<=\b(\w*(?:queue|bus|pubsub|emitter|events|producer|topic|sqs|sns|kafka)\w*)\.\w+\()(?!\))${ARGUMENT}`,
      'i',
    ),
    target: (match) => `event:${nameIn(match)}`,
    verb,
    // A "producer" of this library writes the response.
    texts: /^(?![\s\S]*"github\.com\/go-openapi\/runtime")/,
  },
  {
    kind: 'cache',
    re: new RegExp(
      String.raw`\.(set|setex|del|hset|incr|expire|invalidate)\((?<=\b(redis|cache|kv)\.\w+\()${ARGUMENT}`,
      'i',
    ),
    target: (match) => `cache:${nameIn(match)}`,
    verb,
    // A map only exists in memory.
    texts: /^(?![\s\S]*\bcache\s*[?!]?\s*(?::[^=;\n]{0,200})?(?:=\s*new\s+|:\s*)(?:Weak)?Map\b)/i,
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
