import { expect, test } from 'vitest'
import { CONCERNS } from './registry.ts'

/** Returns the variants that a file uses, in the order of its lines. */
const waysIn = (path: string, text: string) => {
  const language = { ts: 'typescript', js: 'typescript', py: 'python', go: 'go' }[path.split('.').at(-1) ?? '']
  const concerns = CONCERNS.filter((concern) => concern.language === language)
  return text.split('\n').flatMap((line) =>
    concerns.flatMap(({ id: concern, variants }) =>
      variants.flatMap(({ id, ere, texts, competesIn }) => {
        const isUsed = new RegExp(ere).test(line) && (texts?.test(text) ?? true) && (competesIn?.test(path) ?? true)
        return isUsed ? `${concern}:${id}` : []
      }),
    ),
  )
}

test.each([
  ['a.ts', 'await fetch(url)\ngot.get(url)\nthis.http.get(url)', ['http:fetch', 'http:got', 'http:httpClient']],
  ['a.ts', "import api from '../api'\napi.get<Order>(url)\norders.get(id)", ['http:ownClient']],
  ['a.ts', "import http from 'http'\nhttp.get(url)", []],
  ['a.js', '$.post(url, order)\nthis.$.get(id)', ['http:jquery']],
  ['a.ts', 'this.orders.fetch(id)\nasync fetch(id: string): Promise<Order> {\nrefetch()\nI got (1)', []],
  ['a.ts', 'prisma.order.findMany()\nthis.prismaService.order.count()', ['db:orm', 'db:orm']],
  ['a.ts', "knex('orders')\npool.query(' SELECT 1')\nOrder.findAll()", ['db:knex', 'db:raw', 'db:sequelize']],
  ['migrations/a.js', "knex('orders')", []],
  ['a.ts', "db.selectFrom('orders')\nthis.updateTable(rows)", ['db:kysely']],
  ['a.ts', "import { Repository } from 'typeorm'\nthis.orderRepository.save(order)", ['db:typeorm']],
  ['a.ts', 'this.orderRepository.save(order)', []],
  ['a.ts', 'log.info(a)\nLogger.error(a)\nconsole.log(a)', ['logging:logger', 'logging:logger', 'logging:console']],
  ['scripts/a.ts', 'console.log(a)', []],
  ['src/Page.tsx', 'console.error(a)', []],
  ['public/js/orders.js', 'console.error(a)', []],
  ['a.ts', "throw new NotFoundOrderError('x')\nthrow new Error('x')", ['errors:appError', 'errors:plainError']],
  [
    'a.ts',
    "import env from './env'\nimport { list } from './api/orders'\nenv.PORT\nprocess.env.PORT",
    ['config:configModule', 'config:processEnv'],
  ],
  ['a.ts', "import { PORT, HOST } from '../env'\nimport { useConfig } from '@/api/config'", ['config:configModule']],
  ['a.ts', "import config from '@/api/config'\nconfig.list()\nconfig.theme", []],
  ['a.js', 'SHOP.config.port\nshop.config.port', ['config:configModule']],
  ['a.ts', 'config.headers\nprocess.env.NODE_ENV', []],
  ['src/config/index.ts', 'process.env.PORT', []],
  ['a.ts', 'Math.random().toString(36)\nwait(1000 * Math.random())', ['ids:random']],
  ['a.ts', 'Yup.string()\nz.object({})', ['validation:yup', 'validation:zod']],
  ['a.py', 'import structlog\nlog.info("x")', ['logging:structlog']],
  ['a.py', 'log.info("x")\nprint("x")', ['logging:logger', 'logging:print']],
  ['management/commands/a.py', 'print("x")', []],
  ['a.py', 'from app import settings\nsettings.PORT\nos.getenv("PORT")', ['config:settings', 'config:environ']],
  ['a.py', 'def save(settings):\n  settings.theme', []],
  ['settings.py', 'os.environ["PORT"]', []],
  ['gunicorn.conf.py', 'os.environ["PORT"]', []],
  ['a.py', 'from pydantic import BaseModel\nclass Order(BaseModel):', ['validation:pydantic']],
  ['a.py', 'from app.db import BaseModel\nclass Order(BaseModel):\nclass OrderOut(Schema):', []],
  [
    'a.py',
    'from rest_framework import serializers\nclass A(serializers.ModelSerializer):\nclass B(forms.ModelForm):',
    ['validation:serializers', 'validation:forms'],
  ],
  ['a.py', 'datetime.now()\ndatetime.now( tz=UTC)\ndatetime.now(zone)', ['dates:naive', 'dates:aware']],
  ['a.go', 'import "log"\nlog.Fatalf("x")\nfmt.Println("x")', ['logging:stdlog']],
  ['a.go', 'import "log/slog"\nlogger.Info("x")', ['logging:slog']],
  ['a.go', 'import "go.uber.org/zap"\nlogger.Infow("x")', ['logging:zap']],
  ['a.go', 'import "github.com/rs/zerolog/log"\nlog.Error().Msg("x")', ['logging:zerolog']],
  ['a.go', 'import log "github.com/sirupsen/logrus"\nlog.Info("x")', ['logging:logrus']],
  ['a.go', 'import "shop/pkg/log"\nlog.Infof("x")', ['logging:logger']],
  ['a.go', 'package orders\nfmt.Println("x")', ['logging:fmt']],
  ['a.go', 'package main\nfmt.Println("x")', []],
  ['a.go', 'os.Getenv("SHOP_URL")\nos.Getenv(shopURL)\nos.Getenv("PATH")', ['config:getenv', 'config:getenv']],
  ['store/dbtest/a.go', 'os.Getenv("SHOP_URL")', []],
  ['a.go', 'fmt.Errorf("x: %w", err)\nfmt.Errorf("x")\n\treturn nil, err', ['errors:wrap', 'errors:bare']],
])('finds the habits in %s: %j', (path, text, ways) => {
  expect(waysIn(path, text)).toEqual(ways)
})
