import type { OpRule, Pack } from '../contract.ts'

const URL = '(?:\\s*"https?://(?:[^/"\\s@]*@)?([^/"\\s]+))?'
const PAYMENT_HOST = 'api.stripe.com'

const fileVerbs: Record<string, string> = {
  Remove: 'DELETE',
  RemoveAll: 'DELETE',
  Rename: 'MOVE',
  Mkdir: 'MKDIR',
  MkdirAll: 'MKDIR',
}
const paymentVerbs: Record<string, string> = { New: 'POST', Del: 'DELETE' }

const host = (match: RegExpExecArray) => `http:${match[2] ?? 'external'}`

const ops: OpRule[] = [
  {
    kind: 'external',
    re: new RegExp(`\\bhttp\\.(Get|Post|Head)(?:Form)?\\(${URL}`),
    target: host,
    verb: (match) => (match[1] ?? '').toUpperCase(),
  },
  {
    kind: 'external',
    re: new RegExp(
      `\\bhttp\\.NewRequest(?:WithContext)?\\((?:\\s*\\w+\\s*,)?\\s*(?:http\\.Method|")(\\w+)"?\\s*,${URL}`,
    ),
    target: host,
    verb: (match) => (match[1] ?? '').toUpperCase(),
  },
  {
    kind: 'external',
    re: new RegExp(`\\.R\\(\\)(?:\\.\\w+\\((?:[^()]|\\([^()]*\\))*\\))*\\.(Get|Post|Put|Patch|Delete)\\(${URL}`),
    target: host,
    verb: (match) => (match[1] ?? '').toUpperCase(),
  },
  {
    kind: 'external',
    re: /\b(?:paymentintent|charge|refund|customer|subscription|invoice|session|transfer|payout)\.(New|Update|Cancel|Capture|Confirm|Del)\(\s*(?:&?stripe\.|params|\w*Params\b)/,
    target: () => `http:${PAYMENT_HOST}`,
    verb: ({ 1: call = '' }) => paymentVerbs[call] ?? call.toUpperCase(),
  },
  {
    kind: 'external',
    re: /\.(PutObject|DeleteObject|CopyObject|Upload)\((?<=[sS]3\w*\.\w+\()/,
    target: () => 'http:s3',
    verb: (match) => (match[1] === 'DeleteObject' ? 'DELETE' : 'PUT'),
  },
  {
    kind: 'file',
    re: /\bos\.(WriteFile|Create|RemoveAll|Remove|Rename|MkdirAll|Mkdir)\((?:\s*"([^"]+)")?/,
    target: (match) => `file:${match[2] ?? 'filesystem'}`,
    verb: ({ 1: call = '' }) => fileVerbs[call] ?? 'WRITE',
  },
  {
    kind: 'env',
    re: /\bos\.(?:Getenv|LookupEnv)\(\s*"(\w+)"/,
    target: (match) => `env:${match[1]}`,
    verb: () => 'READ',
  },
]

export const goStdlib: Pack = {
  id: 'go/stdlib',
  name: 'Go standard effects',
  libraries: {
    'github.com/go-resty/resty': ['Resty', 'http'],
    'github.com/stripe/stripe-go': ['Stripe', 'external'],
    'github.com/aws/aws-sdk-go-v2': ['AWS SDK', 'external'],
    'github.com/aws/aws-sdk-go': ['AWS SDK', 'external'],
    'go.uber.org/zap': ['zap', 'logging'],
    'github.com/rs/zerolog': ['zerolog', 'logging'],
    'github.com/sirupsen/logrus': ['logrus', 'logging'],
    'github.com/stretchr/testify': ['testify', 'testing'],
    'github.com/spf13/viper': ['Viper', 'infra'],
    'github.com/spf13/cobra': ['Cobra', 'infra'],
    'github.com/getsentry/sentry-go': ['Sentry', 'observability'],
    'go.opentelemetry.io/otel': ['OpenTelemetry', 'observability'],
    'github.com/prometheus/client_golang': ['Prometheus', 'observability'],
    'github.com/sashabaranov/go-openai': ['OpenAI SDK', 'ai'],
    'github.com/anthropics/anthropic-sdk-go': ['Anthropic SDK', 'ai'],
    'github.com/google/uuid': ['uuid', 'library'],
  },
  roles: [
    // Commands of Cobra and urfave/cli
    {
      layer: 'entry',
      registers: /(?:[&*]|=\s)(?:cobra|cli)\.Command\{|^func \w+\(\w+ \*cobra\.Command, \w+ \[\]string\)/m,
    },
    // A handler that also gets the application's own context, and returns errors
    {
      layer: 'entry',
      handles:
        /\bhttp\.ResponseWriter, \w+ \*http\.Request, \w+ \*\w+\) (?:error|\(int, error\)) \{$|^func (?:\(\w+ \*?\w+\) )?\w+\((?:\w+ \*\w+, ){1,3}\w+ http\.ResponseWriter, \w+ \*http\.Request\) error \{$/m,
    },
  ],
  ops,
}
