import type { OpRule, Pack } from '../contract.ts'

function fileVerb(call: string): string {
  if (/^(unlink|remove|rmtree|rmdir)$/.test(call)) return 'DELETE'
  if (/^(mkdir|makedirs)$/.test(call)) return 'MKDIR'
  return /^(move|rename)$/.test(call) ? 'MOVE' : 'WRITE'
}

const ops: OpRule[] = [
  {
    kind: 'external',
    // Only clients with a clear name count: database sessions have a `delete` method, too. A request needs an argument.
    re: /\.(get|post|put|patch|delete|request)\((?<=(?:\brequests|[hH]ttp\w*)\.\w+\()(?!\s*\))(?:\s*f?['"]https?:\/\/(?:[^/'"\s{@]*@)?([^/'"\s{]+))?/,
    target: (match) => `http:${match[2] ?? 'external'}`,
    verb: (match) => (match[1] === 'request' ? 'CALL' : (match[1] ?? '').toUpperCase()),
  },
  {
    kind: 'file',
    re: /\bopen\(\s*([\w./'"-]+)\s*,\s*(['"])[wax]b?\+?\2/,
    target: (match) => `file:${match[1]?.replace(/['"]/g, '')}`,
    verb: () => 'WRITE',
  },
  {
    kind: 'file',
    re: /(?:\.(write_text|write_bytes|unlink|rmdir|mkdir)|\bos\.(remove|unlink|rename|makedirs)|\bshutil\.(rmtree|move|copy\w*))\(/,
    target: () => 'file:filesystem',
    verb: (match) => fileVerb(match[1] ?? match[2] ?? match[3] ?? ''),
  },
  {
    kind: 'event',
    re: /\.(?:delay|apply_async)\((?<=\b(\w+)\.\w+\()/,
    target: (match) => `event:${match[1]}`,
    verb: () => 'ENQUEUE',
  },
  {
    kind: 'event',
    re: /\.send_task\(\s*['"]([\w.:-]+)['"]/,
    target: (match) => `event:${match[1]}`,
    verb: () => 'ENQUEUE',
  },
  {
    kind: 'external',
    re: /\.(put_object|upload_file|upload_fileobj|delete_object)\((?<=s3\w*\.\w+\()/,
    target: () => 'http:s3',
    verb: (match) => (match[1] === 'delete_object' ? 'DELETE' : 'PUT'),
  },
  {
    kind: 'env',
    re: /\bos\.(?:environ\[|environ\.get\(|getenv\()\s*['"](\w+)['"](?!\]\s*=(?!=))/,
    target: (match) => `env:${match[1]}`,
    verb: () => 'READ',
  },
]

export const pythonStdlib: Pack = {
  id: 'python/stdlib',
  name: 'Python standard effects',
  libraries: {
    requests: ['requests', 'http'],
    httpx: ['HTTPX', 'http'],
    aiohttp: ['aiohttp', 'http'],
    boto3: ['boto3 (AWS)', 'external'],
    redis: ['Redis', 'cache'],
    pydantic: ['Pydantic', 'validation'],
    marshmallow: ['marshmallow', 'validation'],
    structlog: ['structlog', 'logging'],
    loguru: ['Loguru', 'logging'],
    pytest: ['pytest', 'testing'],
    stripe: ['Stripe', 'external'],
    'sentry-sdk': ['Sentry', 'observability'],
    openai: ['OpenAI SDK', 'ai'],
    anthropic: ['Anthropic SDK', 'ai'],
  },
  ops,
}
