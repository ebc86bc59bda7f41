import type { Concern, Pack } from '../contract.ts'
import { LOGS, USES_SETTINGS } from '../shared/habits.ts'

// A variable `log` or `logger` may belong to any of these, depending on the imports.
const LIBRARIES = {
  slog: 'log/slog',
  zap: 'go.uber.org/zap',
  zerolog: 'github.com/rs/zerolog(?:/log)?',
  logrus: 'github.com/sirupsen/logrus',
  std: 'log',
}
const importing = (...paths: readonly string[]) => new RegExp(`"(?:${paths.join('|')})"`)
const LEVEL = '(?:Trace|Debug|Info|Warn|Warning|Error|Critical|Fatal)'

const concerns: Concern[] = [
  {
    id: 'logging',
    label: 'Logging',
    variants: [
      {
        id: 'slog',
        label: 'log/slog',
        kw: ['log/slog', 'slog'],
        ere: '\\b(?:slog|log|logger)\\.(Info|Warn|Error|Debug|With)(?:Context)?\\(',
        texts: importing(LIBRARIES.slog),
      },
      {
        id: 'zap',
        label: 'zap',
        kw: ['zap'],
        ere: `\\bzap\\.(String|Int|Error|Any)\\(|\\b(?:log|logger)\\.${LEVEL}[fw]?\\(`,
        texts: importing(LIBRARIES.zap),
      },
      { id: 'zerolog', label: 'zerolog', kw: ['zerolog'], ere: `\\b(?:log|logger)\\.${LEVEL}\\(\\)\\.` },
      {
        id: 'logrus',
        label: 'logrus',
        kw: ['logrus'],
        ere: `\\blogrus\\.|\\b(?:log|logger)\\.(?:With|${LEVEL}|Print)`,
        texts: new RegExp(
          `^(?=[\\s\\S]*"${LIBRARIES.logrus}")(?![\\s\\S]*(?:\\blog "(?!${LIBRARIES.logrus})|"(?:[^"]*/)?log(?:ger)?"))`,
        ),
      },
      {
        id: 'stdlog',
        label: 'log.Printf',
        kw: ['log.Printf', 'log.Println'],
        ere: '\\blog\\.(Printf|Println|Print|Fatal)',
        competesIn: LOGS,
        texts: importing(LIBRARIES.std),
      },
      {
        id: 'logger',
        label: 'own logger package',
        kw: [],
        ere: `\\b(?:log|logger)\\.${LEVEL}(?:f|ln|w)?\\((?!\\)\\.)`,
        texts: new RegExp(`^(?![\\s\\S]*${importing(...Object.values(LIBRARIES)).source})`),
      },
      {
        id: 'fmt',
        label: 'fmt.Print',
        kw: ['fmt.Println', 'fmt.Printf'],
        ere: '^\\s*fmt\\.(Println|Printf|Print)\\(',
        competesIn: LOGS,
        texts: /^package (?!main\b)/m,
        isMakeshift: true,
      },
    ],
  },
  {
    id: 'errors',
    label: 'Error wrapping',
    variants: [
      {
        id: 'wrap',
        label: 'fmt.Errorf with %w',
        kw: ['fmt.errorf', 'errorf', '%w'],
        ere: 'fmt\\.Errorf\\([^)]{0,200}%w',
      },
      {
        id: 'pkgerrors',
        label: 'github.com/pkg/errors',
        kw: ['errors.Wrap'],
        ere: '\\berrors\\.(Wrap|Wrapf|WithStack)\\(',
        // The standard library has replaced it.
        isMakeshift: true,
      },
      {
        id: 'bare',
        label: 'errors returned unwrapped',
        kw: ['return err'],
        ere: '^\\s*return\\s+(nil,\\s*)?err\\s*$',
        isOnlyCounted: true,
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
        // `os.Getenv("PATH")` and the like belong to the system, not to the application's settings.
        ere: '\\bos\\.(Getenv|LookupEnv)\\(("[^"]*_|"(PORT|HOST|DEBUG|ENV)"|[a-z.]*[A-Z])',
        competesIn: USES_SETTINGS,
        isMakeshift: true,
      },
      { id: 'viper', label: 'Viper', kw: ['viper'], ere: '\\bviper\\.Get[A-Za-z0-9_]*\\(' },
      {
        id: 'envconfig',
        label: 'struct tags (envconfig, env)',
        kw: ['envconfig'],
        ere: '`[^`]*\\benv(?:config)?:"[^`]*`',
      },
    ],
  },
]

export const goConventions: Pack = { id: 'go/conventions', name: 'Go conventions', concerns }
