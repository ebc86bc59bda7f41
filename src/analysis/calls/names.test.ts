import { expect, test } from 'vitest'
import { Findings } from '../reading/findings.ts'
import type { Run } from '../reading/run.ts'
import { readNames } from './names.ts'

const FILES: Record<string, string> = {
  'src/orders/base.ts': 'export abstract class Base {\n  refund() {\n  }\n}\n',
  'src/orders/service.ts':
    "import { Base } from './base'\nexport class Orders extends Base {\n  place() {\n  }\n}\nexport default new Orders()\n",
  'src/orders/index.ts':
    "export { Orders as OrderService } from './service'\nexport { default as orders } from './service'\n",
  'src/till.ts':
    "import { Base } from './orders/base'\nclass Till extends Base {\n  refund() {\n  }\n}\nexport const till = new Till()\n",
  'src/index.ts': "export * from './orders'\nexport * from './index'\n",
  'src/handler.ts': `import { OrderService, orders } from '.'
import * as all from './orders'
class Handler {
  constructor(private service: OrderService) {}
}
class Other {
  constructor(private service: Unknown) {}
}
`,
  'src/bank.ts': 'export interface Bank {\n  pay(): void\n}\n',
  'src/giro.ts': "import type { Bank } from './bank'\nexport class Giro implements Bank {\n  pay() {\n  }\n}\n",
  'src/shop.ts': "import type { Bank } from './bank'\nclass Shop {\n  constructor(private bank: Bank) {}\n}\n",
  'src/cash.ts':
    "import type { Bank } from './bank'\nclass Cash implements Bank {\n  constructor(private bank: Bank) {}\n}\n",
  'lib/orders.js': 'const place = () => {\n}\nmodule.exports = { place }\n',
  'lib/index.js': "exports.orders = require('./orders')\n",
  'lib/job.js': "const { orders } = require('.')\nconst place = require('./orders').place\n",
  'app/services/__init__.py': 'from .orders import Orders, place\n',
  'app/services/orders.py': 'def place():\n    pass\nclass Orders:\n    def refund(self):\n        pass\n',
  'app/views.py':
    'from app import services\nfrom app.services import Orders\ndef get_orders() -> Orders:\n    pass\norders = Depends(get_orders)\ndef refund(stock: Orders = Depends(get_orders)) -> Refund:\n    pass\n',
}

test.each([
  ['src/handler.ts', 'this.service.place', 'src/orders/service.ts place'],
  ['src/handler.ts', 'this.service.refund', 'src/orders/base.ts refund'],
  ['src/handler.ts', 'orders.place', 'src/orders/service.ts place'],
  ['src/till.ts', 'till.refund', 'src/till.ts refund'],
  ['src/handler.ts', 'all.OrderService', 'src/orders/service.ts Orders'],
  ['src/handler.ts', 'map.place', undefined],
  ['src/shop.ts', 'this.bank.pay', 'src/giro.ts pay'],
  ['src/cash.ts', 'this.bank.pay', undefined],
  ['lib/job.js', 'orders.place', 'lib/orders.js place'],
  ['app/views.py', 'services.place', 'app/services/orders.py place'],
  ['app/views.py', 'services.orders.place', 'app/services/orders.py place'],
  ['app/views.py', 'orders.refund', 'app/services/orders.py refund'],
  ['app/views.py', 'stock.refund', 'app/services/orders.py refund'],
])('in %s, %s refers to %s', (path, chain, found) => {
  const run: Pick<Run, 'known' | 'textOf' | 'workingFiles' | 'reviewed' | 'reviewedAt' | 'findings' | 'see'> = {
    known: (file, read) => read(FILES[file] ?? '', file),
    textOf: (file) => FILES[file] ?? '',
    workingFiles: new Set(Object.keys(FILES)),
    findings: new Findings(),
    see() {},
    reviewed: [{ path: 'src/giro.ts', fns: [] }] as unknown as Run['reviewed'],
    reviewedAt: new Map(),
  }
  const meant = readNames(run).meant(path, chain.split('.'), 4)
  expect(meant && `${meant.file} ${meant.fn}`).toBe(found)
})
