import { expect, test } from 'vitest'
import type { LanguageReader } from './contract.ts'
import { CONCERNS } from './registry.ts'

/** A use of each variant in order, and lines that only look like one. */
const SAMPLES: Record<LanguageReader['id'], { uses: string[]; others: string[] }> = {
  typescript: {
    uses: [
      'await fetch(url)',
      'axios(url)',
      'got.get(url)',
      'httpClient.get(url)',
      'await prisma.order.findMany()',
      "pool.query(' SELECT 1')",
      "knex('orders')",
      "logger.warn('x')",
      "console.log('x')",
      "new GraphQLError('x')",
      "throw new NotFoundOrderError('x')",
      "throw new Error('x')",
      'config.port',
      'process.env.PORT',
      'randomUUID()',
      'nanoid()',
      'Math.random()',
      'dayjs()',
      'moment()',
      "import { add } from 'date-fns/add'",
      'z.object({})',
      'yup.string()',
      'Joi.string()',
      'db.$transaction(x)',
      'knex.transaction(x)',
    ],
    others: ['refetch(url)', 'reconfig.port', "throw new OtherError('x')", 'console.table(x)'],
  },
  python: {
    uses: [
      'requests.Session()',
      'httpx.get(url)',
      'aiohttp.ClientSession()',
      'logging.exception("x")',
      'structlog.get_logger()',
      '    print(x)',
      'settings.PORT',
      'os.getenv("PORT")',
      'class Order(BaseModel):',
      'name = fields.Str()',
      'datetime.now()',
      'datetime.now( tz=UTC)',
      'pendulum.now()',
    ],
    others: ['pprint(x)', 'datetime.now(zone)', 'my_settings.PORT'],
  },
  go: {
    uses: [
      'slog.Info("x")',
      'logger.Infow("x")',
      'log.Error().Msg("x")',
      'logrus.Info("x")',
      'log.Fatalf("x")',
      '\tfmt.Println("x")',
      'fmt.Errorf("x: %w", err)',
      'errors.Wrap(err, "x")',
      '\t\treturn nil, err',
      'http.NewRequest("GET", url, nil)',
      'resty.New()',
      'os.LookupEnv("PORT")',
      'viper.GetString("port")',
      'Port int `env:"PORT"`',
    ],
    others: ['return err // done', 'http.Getter()', 'fmt.Errorf("x")'],
  },
}

test.each(['typescript', 'python', 'go'] as const)('finds each variant of %s once', (id) => {
  const { uses, others } = SAMPLES[id]
  const lines = [...uses, ...others]
  const variants = CONCERNS.filter(({ language }) => language === id).flatMap((concern) => concern.variants)
  for (const [index, { ere }] of variants.entries())
    expect.soft(lines.filter((line) => new RegExp(ere).test(line))).toEqual([uses[index]])
})
