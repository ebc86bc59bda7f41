import type { Concern, Pack } from '../contract.ts'
import { LOGS, USES_SETTINGS } from '../shared/habits.ts'

// A program prints its results.
const NO_PROGRAM = /^(?!#!)(?![\s\S]*(?:\b__name__\s*==|\bsys\.argv\b))/

const importing = (module: string) => new RegExp(`^[ \\t]*(?:from|import)[ \\t]+${module}\\b`, 'm')
const CALLS = '\\b(log|logger|logging)\\.(info|warning|error|debug|exception)\\('

const concerns: Concern[] = [
  {
    id: 'http',
    label: 'Outbound HTTP',
    variants: [
      {
        id: 'requests',
        label: 'requests',
        kw: ['requests'],
        ere: '\\brequests\\.(get|post|put|patch|delete|request|Session)\\(',
      },
      { id: 'httpx', label: 'HTTPX', kw: ['httpx'], ere: '\\bhttpx\\.' },
      { id: 'aiohttp', label: 'aiohttp', kw: ['aiohttp'], ere: '\\baiohttp\\.' },
      {
        id: 'urllib',
        label: 'urllib',
        kw: ['urllib'],
        ere: '\\burlopen\\(|\\burllib3\\.(PoolManager|ProxyManager|request)\\(',
      },
      { id: 'tornado', label: "Tornado's client", kw: ['asynchttpclient'], ere: '\\bAsyncHTTPClient\\(' },
    ],
  },
  {
    id: 'logging',
    label: 'Logging',
    variants: [
      {
        id: 'logger',
        label: 'logger.*',
        kw: ['logger', 'logging'],
        ere: CALLS,
        texts: /^(?![\s\S]*\bstructlog\b)/,
      },
      {
        id: 'structlog',
        label: 'structlog',
        kw: ['structlog'],
        ere: `\\bstructlog\\.|${CALLS}`,
        texts: /\bstructlog\b/,
      },
      {
        id: 'print',
        label: 'print()',
        kw: ['print'],
        ere: '^\\s*print\\(',
        texts: NO_PROGRAM,
        competesIn: LOGS,
        isMakeshift: true,
      },
    ],
  },
  {
    id: 'config',
    label: 'Config / secrets',
    variants: [
      {
        id: 'settings',
        label: 'settings object',
        kw: ['settings'],
        // Flask has `app.config['PORT']`.
        ere: '\\bsettings\\.(?!AUTH_USER_MODEL\\b)[A-Za-z_]|\\bapp\\.config(?:\\[|\\.get\\()',
        // A row or a parameter may have the same name.
        texts: /^[ \t]*(?:from[ \t]+\S+[ \t]+)?import[ \t]+(?:\([^)]*|.*)\bsettings\b|settings\(|\bapp\.config\b/m,
      },
      {
        id: 'environ',
        label: 'os.environ directly',
        kw: ['os.environ', 'getenv'],
        ere: '\\bos\\.(environ|getenv)',
        competesIn: USES_SETTINGS,
        isMakeshift: true,
      },
    ],
  },
  {
    id: 'validation',
    label: 'Input validation',
    variants: [
      {
        id: 'pydantic',
        label: 'Pydantic',
        kw: ['pydantic', 'basemodel'],
        ere: '\\(BaseModel\\)|\\bField\\(',
        texts: importing('pydantic'),
      },
      {
        id: 'marshmallow',
        label: 'marshmallow',
        kw: ['marshmallow'],
        ere: '\\(Schema\\)|\\bfields\\.(Str|Int|Nested)\\(',
        texts: importing('marshmallow'),
      },
      // Forms and serializers validate what they are made for. Other input may need another library.
      {
        id: 'serializers',
        label: 'Django REST serializers',
        kw: ['serializer'],
        ere: '\\((\\w+\\.)*\\w*Serializer\\)',
        texts: importing('rest_framework'),
        isOnlyCounted: true,
      },
      {
        id: 'forms',
        label: 'form classes',
        kw: [],
        ere: '^class \\w+\\((\\w+\\.)*\\w*Form\\)',
        isOnlyCounted: true,
      },
    ],
  },
  {
    id: 'dates',
    label: 'Dates',
    variants: [
      {
        id: 'naive',
        label: 'datetime.now() / utcnow()',
        kw: ['datetime.now', 'utcnow'],
        ere: 'datetime\\.(now|utcnow)\\(\\)',
        isMakeshift: true,
      },
      {
        id: 'aware',
        label: 'timezone-aware now',
        kw: ['timezone.now', 'datetime.now(tz'],
        ere: 'timezone\\.now\\(\\)|datetime\\.now\\(\\s*(tz=)?(timezone|UTC|ZoneInfo)',
      },
      {
        id: 'pendulum',
        label: 'pendulum / arrow',
        kw: ['pendulum', 'arrow'],
        ere: '\\b(pendulum|arrow)\\.(now|utcnow|get)\\(',
      },
    ],
  },
]

export const pythonConventions: Pack = { id: 'python/conventions', name: 'Python conventions', concerns }
