import type { Concern, Pack } from '../contract.ts'

const concerns: Concern[] = [
  {
    id: 'logging',
    label: 'Logging',
    variants: [
      { id: 'slog', label: 'log/slog', kw: ['log/slog', 'slog'], ere: '\\bslog\\.(Info|Warn|Error|Debug|With)' },
      {
        id: 'zap',
        label: 'zap',
        kw: ['zap'],
        ere: '\\bzap\\.(String|Int|Error|Any)\\(|\\blogger\\.(Info|Warn|Error|Debug)w?\\(',
      },
      { id: 'zerolog', label: 'zerolog', kw: ['zerolog'], ere: '\\blog\\.(Info|Warn|Error|Debug)\\(\\)\\.' },
      { id: 'logrus', label: 'logrus', kw: ['logrus'], ere: '\\blogrus\\.' },
      {
        id: 'stdlog',
        label: 'log.Printf',
        kw: ['log.Printf', 'log.Println'],
        ere: '\\blog\\.(Printf|Println|Print|Fatal)',
      },
      {
        id: 'fmt',
        label: 'fmt.Println',
        kw: ['fmt.Println', 'fmt.Printf'],
        ere: '^\\s*fmt\\.(Println|Printf|Print)\\(',
      },
    ],
  },
  {
    id: 'errors',
    label: 'Error wrapping',
    variants: [
      { id: 'wrap', label: 'fmt.Errorf with %w', kw: ['fmt.errorf', 'errorf', '%w'], ere: 'fmt\\.Errorf\\([^)]*%w' },
      {
        id: 'pkgerrors',
        label: 'github.com/pkg/errors',
        kw: ['errors.Wrap'],
        ere: '\\berrors\\.(Wrap|Wrapf|WithStack)\\(',
      },
      {
        id: 'bare',
        label: 'errors returned unwrapped',
        kw: ['return err'],
        ere: '^\\s*return\\s+(nil,\\s*)?err\\s*$',
      },
    ],
  },
  {
    id: 'http',
    label: 'Outbound HTTP',
    variants: [
      {
        id: 'nethttp',
        label: 'net/http client',
        kw: ['http.Client', 'http.NewRequest'],
        ere: '\\bhttp\\.(NewRequest|Get|Post|Client)\\b',
      },
      { id: 'resty', label: 'Resty', kw: ['resty'], ere: '\\bresty\\.New\\(|\\.R\\(\\)\\.' },
    ],
  },
  {
    id: 'config',
    label: 'Config / secrets',
    variants: [
      {
        id: 'getenv',
        label: 'os.Getenv directly',
        kw: ['os.Getenv'],
        ere: '\\bos\\.(Getenv|LookupEnv)\\(',
      },
      { id: 'viper', label: 'Viper', kw: ['viper'], ere: '\\bviper\\.Get[A-Za-z0-9_]*\\(' },
      {
        id: 'envconfig',
        label: 'struct tags (envconfig, env)',
        kw: ['envconfig'],
        ere: '`[^`]*env:"[^`]*`',
      },
    ],
  },
]

export const goConventions: Pack = { id: 'go/conventions', name: 'Go conventions', concerns }
