import { expect, test } from 'vitest'
import { runGit, scratchHome, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { analyze } from '../analyze.ts'
import { changedSymbols } from './changed-symbols.ts'

scratchHome()

const linesOf = (before: string, after: string) => {
  const [old, now] = [before.split('\n'), after.split('\n')]
  return [
    ...old.flatMap((text, at) => (now.includes(text) ? [] : { t: '-' as const, text, oldNo: at + 1 })),
    ...now.flatMap((text, at) => (old.includes(text) ? [] : { t: '+' as const, text, newNo: at + 1 })),
  ]
}

test.each([
  ['a.ts', 'export function pay(a) {\n  one()\n}', 'export function pay(a) {\n  two()\n}', { pay: 'changed' }],
  [
    'a.ts',
    'export function pay(a) {\n}\nexport function drop() {\n}',
    'export function pay(a, b) {\n}',
    { pay: 'params', drop: 'removed' },
  ],
  ['a.ts', 'export function pay() {\n}\nfunction own() {\n}', 'export const { pay } = make()', { pay: 'changed' }],
  [
    'a.ts',
    'export function pay(\n  a,\n) {\n}\n// Old\nexport function b() {\n}',
    'export function pay(a) {\n}\n// New\nexport function b() {\n}',
    {},
  ],
  [
    'a.py',
    'class Order(Row):\n    def save(self):\n        super().save()\n\n    def pay(self):\n        one()\n',
    'class Order(Row):\n    pass\n',
    { Order: 'changed', save: 'changed', pay: 'removed' },
  ],
  ['a.ts', 'export const LIMIT = 1', 'export const LIMIT = 2', { LIMIT: 'changed' }],
  ['a.py', 'class Order(Row):\n    """An order"""\n\n    pass\n', 'class Order(Row):\n    """An order"""\n', {}],
  [
    'a.py',
    'class Order:  # A row\n    id: int\n',
    'class Order:  # A row\n    id: int\n\n    total: int\n    """The total"""\n',
    {},
  ],
  [
    'a.py',
    'app = App()\n\n@app.task\ndef pay(a):\n    one()\n\n@app.task\ndef drop(a):\n    app.log(a)\n',
    'app = App()\n\n@app.task\ndef pay(a):\n    two()\n\n@app.task\ndef drop(a):\n    app.log(a)\n',
    { app: 'changed', pay: 'changed' },
  ],
  [
    'a.ts',
    'export const env = createEnv({\n  MAIL_HOST: z.url(),\n})',
    'export const env = createEnv({\n  MAIL_HOST: z.url(),\n  MAIL_PORT: z.int(),\n})',
    {},
  ],
  [
    'a.ts',
    'export const env = createEnv({\n  MAIL_HOST: z.url(),\n})',
    'export const env = createEnv({\n  MAIL_HOST: z.url(),\n  MAIL_PORTS: json({\n    default: [],\n  }),\n})',
    {},
  ],
  ['a.ts', "export enum State {\n  OPEN = 'o',\n}", "export enum State {\n  OPEN = 'o',\n  PAID = 'p',\n}", {}],
  [
    'a.py',
    'class State(Enum):\n    OPEN = 1\n    "New"\n',
    'class State(Enum):\n    OPEN = 1\n    "New"\n\n    PAID = 2\n    """\n    Later\n    """\n',
    {},
  ],
  ['a.ts', 'export const LIMIT = one(1);', 'export const LIMIT = one(1); // At most', {}],
  ['a.py', 'def pay(a):\n    return a // 2', 'def pay(a):\n    return a // 3', { pay: 'changed' }],
  ['a.ts', 'exports.pay = (a) => one(a)', 'export const pay = (a) => one(a)', {}],
  [
    'a.ts',
    'const rates = {\n  a: 1,\n}\nexport { rates }',
    'const rates = {\n  a: 2,\n}\nexport { rates }',
    { rates: 'changed' },
  ],
  [
    'a.ts',
    'export class Cart {\n  constructor() {\n    one()\n  }\n}',
    'export class Cart {\n  constructor() {\n    two()\n  }\n}',
    { Cart: 'changed' },
  ],
  // Nothing uses a new field yet.
  [
    'a.ts',
    'class Cart extends Store<\n  Row\n> {\n  total = 1\n}\nexport default Cart',
    'class Cart extends Store<\n  Row\n> {\n  total = 1\n\n  @Column()\n  note = 1\n}\nexport default Cart',
    {},
  ],
  [
    'a.go',
    'type Order struct {\n\tID int // A number\n}',
    'type Order struct {\n\tID    int // The number\n\tTotal float64\n}',
    {},
  ],

  // The users of a default export don't depend on its name.
  ['a.js', 'const old = { pay: 1 }\nmodule.exports = old', 'exports.pay = 1', {}],
  // Only the bracket of the method above a new one changes.
  [
    'a.js',
    'module.exports = {\n  pay () {\n    one()\n  }\n}',
    'module.exports = {\n  pay () {\n    one()\n  },\n  refund () {\n    two()\n  }\n}',
    { refund: 'changed' },
  ],
  // The quotes in strings and comments don't begin a longer string, in which the body wouldn't end.
  [
    'a.py',
    'def pay():\n    one()  # without ```\n\ndef refund():\n    one()\n',
    'def pay():\n    one()  # without ```\n\ndef refund():\n    two()\n',
    { refund: 'changed' },
  ],
  [
    'a.ts',
    "export function pay() {\n  quote('`')\n}\nexport function refund() {\n  one()\n}",
    "export function pay() {\n  quote('`')\n}\nexport function refund() {\n  two()\n}",
    { refund: 'changed' },
  ],
  // In Go, a backslash before a backtick is part of the string.
  [
    'a.go',
    'func Pay() {\n\tquote(`\\`)\n}\n\nfunc Refund() {\n\tone()\n}',
    'func Pay() {\n\tquote(`\\`)\n}\n\nfunc Refund() {\n\ttwo()\n}',
    { Refund: 'changed' },
  ],
  ['a.go', 'type Order struct {\n\tID int\n\tName string\n}', 'type Order struct {\n\tName string\n\tID   int\n}', {}],
  ['a.go', 'const Limit = 1', 'const (\n\tLimit = 1\n\tTotal = 2\n)', { Total: 'changed' }],
  ['a.py', 'rates = {"a": 1}', 'rates: dict[str, int] = {"a": 1}', {}],
  ['a.ts', 'export const open = atom<A>(null)', 'export const open = atom<A>(\n  null as A,\n)', {}],
  ['a.ts', "export type State = 'open'", "export type State = 'open' | 'paid'", {}],
  ['a.ts', 'export interface Order {\n  id: A\n}', 'export interface Order {\n  id: A\n  note: B\n}', {}],
  [
    'a.ts',
    'export interface Order {\n  shop: {\n    id: A\n  }\n}',
    'export interface Order {\n  shop: {\n    id: A\n    note?: B\n  }\n}',
    {},
  ],
  ['a.ts', 'export type Order = {\n  id: A\n}', 'export type Order = {\n  id: B\n}', { Order: 'changed' }],
  // Other types may have methods with these names.
  [
    'a.go',
    'func (e Open) Error() string {\n}',
    'func (e Open) Error() string {\n}\n\ntype Paid struct{}\n\nfunc (e Paid) Error() string {\n}',
    { Paid: 'changed' },
  ],
  ['a.go', 'func (s *Shop) Pay(a int) {\n}', 'func (s *Shop) Pay(a, b int) {\n}', { Pay: 'params' }],
  [
    'a.py',
    'class Order(ObjectType):\n    total = Int(description="Total")\n',
    'class Order(ObjectType):\n    total = Int(\n        description="The" + TOTAL,\n        deprecation_reason=SUM,\n    )\n',
    {},
  ],
  // Newer Python has shorter forms.
  [
    'a.py',
    'def pay(a: Optional[int]):\n    (b, c) = a\n    super(A, self).pay()\n',
    'def pay(a: int | None):\n    b, c = a\n    super().pay()\n',
    {},
  ],
  // Functions inside of others may have the same name.
  [
    'a.py',
    'def staff(fn):\n    @wraps(fn)\n    def run():\n        fn(1)\n    return run\n\ndef admin(fn):\n    def run():\n        fn()\n    return run\n',
    'def admin(fn):\n    def run():\n        fn()\n    return run\n',
    { staff: 'removed' },
  ],
  // Functions, values and registries that use something changed
  [
    'a.py',
    'RATE = 1\n\ndef rate():\n    return RATE\n\ndef total():\n    return rate()\n\ndef count(rate):\n    return rate\n',
    'RATE = 2\n\ndef rate():\n    return RATE\n\ndef total():\n    return rate()\n\ndef count(rate):\n    return rate\n',
    { RATE: 'changed', rate: 'changed', total: 'changed' },
  ],
  [
    'a.py',
    'app = Shop()\n\n@app.get("/")\ndef pay():\n    one()\n',
    'app = Shop()\n\n@app.get("/")\ndef pay():\n    two()\n',
    { app: 'changed', pay: 'changed' },
  ],
  [
    'a.py',
    'app = Shop()\n\ndef start():\n    app.orders = 1\n',
    'app = Shop()\n\n@app.get(\n    "/"\n)\ndef pay():\n    one()\n\ndef start():\n    app.orders = 1\n',
    { app: 'changed', pay: 'changed' },
  ],
  [
    'a.go',
    'func (s *Shop) Pay() {\n\tone()\n}\n\nfunc Run(shop *Shop) {\n\tshop.Pay()\n}\n\nfunc Stop(cart *Cart) {\n\tcart.Pay()\n}\n',
    'func (s *Shop) Pay() {\n\ttwo()\n}\n\nfunc Run(shop *Shop) {\n\tshop.Pay()\n}\n\nfunc Stop(cart *Cart) {\n\tcart.Pay()\n}\n',
    { Pay: 'changed', Run: 'changed' },
  ],
  [
    'a.js',
    "const api = shop()\napi.get('/', pay)\nmodule.exports = api",
    "const api = shop()\napi.get('/all', pay)\nmodule.exports = api",
    { api: 'changed' },
  ],
  [
    'a.go',
    'func (s *Shop) Serve() {\n\ts.pay()\n}\n\nfunc (s *Shop) pay() {\n\tone()\n}\n',
    'func (s *Shop) Serve() {\n\ts.pay()\n}\n\nfunc (s *Shop) pay() {\n\ttwo()\n}\n',
    { pay: 'changed', Serve: 'changed' },
  ],
])('finds out how names in %s changed from %j', (path, before, after, symbols) => {
  const hunks = [{ header: '', oldStart: 1, newStart: 1, lines: linesOf(before, after) }]
  const found = Array.from(changedSymbols({ path, content: after, hunks }, before), ([name, { why }]) => [name, why])
  expect(Object.fromEntries(found)).toEqual(symbols)
})

test("finds the unchanged files that a change breaks, affects or doesn't affect", () => {
  const repo = scratchRepo({
    'src/pay.ts': 'export function pay() {\n  one()\n}\nexport function refund() {\n}\n',
    'src/mail/index.ts': 'export function send() {\n}\n',
    'src/old.ts': 'export function moved() {\n  return 1\n}\nexport const more = 1\n',
    'src/a.ts': "import { refund } from './pay'\nrefund()\n",
    'src/b.ts': "import { pay } from './pay'\npay()\n",
    'src/c.ts': "import type { Pay } from './pay'\n",
    'src/passes-on.ts': "import { pay, refund } from './pay'\nexport { pay }\nexport { refund }\n",
    'src/g.ts': "import { pay } from './passes-on'\npay()\n",
    'src/d.ts': "export * from './mail'\n",
    'src/e.ts': "import { moved } from './old'\nmoved()\n",
    // Comments, strings, members and the methods of other objects don't count as uses.
    'src/f.ts': `import { pay as charge } from './pay'\n// charge\nlog('charge', { charge: 1 }, wallet.pay())\nlog(\`\${charge(1)}\`)\n`,
    'go.mod': 'module example.com/shop\n',
    'shop/pay.go': 'package shop\n\nfunc Charge() {\n}\n\nfunc Total() {\n}\n',
    'shop/order.go': 'package shop\n\nfunc Place() {\n\tCharge()\n}\n',
    'main.go': 'package main\n\nimport "example.com/shop/shop"\n\nfunc main() {\n\tshop.Total()\n}\n',
    // The removed method has the same name as one of another client.
    'mail/client.go': 'package mail\n\ntype Client struct{}\n\nfunc (c *Client) Do() {\n}\n',
    'cmd/mail.go': 'package cmd\n\nimport "net/http"\n\nfunc Run(client *http.Client) {\n\tclient.Do()\n}\n',
  })
  runGit(repo, 'mv', 'src/old.ts', 'src/new.ts')
  runGit(repo, 'rm', '--quiet', 'src/mail/index.ts')
  runGit(repo, 'rm', '--quiet', 'mail/client.go')
  // `Total` is only moved within its package.
  writeFiles(repo, {
    'src/pay.ts': 'export function pay() {\n  two()\n}\n',
    'shop/pay.go': 'package shop\n',
    'shop/total.go': 'package shop\n\nfunc Total() {\n}\n',
  })
  const { impacted, nodes } = analyze(repo, { atlas: null })
  const told = impacted.map(({ file, uses, impact: { kind, symbols } }) => [
    file,
    kind,
    uses,
    symbols.map(({ name, line }) => `${name} ${line}`).join(),
  ])
  expect(told).toEqual([
    ['shop/order.go', 'breaks', 'shop/pay.go', 'Charge 4'],
    ['src/a.ts', 'breaks', 'src/pay.ts', 'refund 2'],
    ['src/d.ts', 'breaks', 'src/mail/index.ts', 'mail 1'],
    ['src/e.ts', 'breaks', 'src/new.ts', 'moved 2'],
    ['src/passes-on.ts', 'breaks', 'src/pay.ts', 'refund 3'],
    ['src/b.ts', 'affected', 'src/pay.ts', 'pay 2'],
    ['src/f.ts', 'affected', 'src/pay.ts', 'pay 4'],
    ['src/g.ts', 'affected', 'src/pay.ts', 'pay 2'],
    ['src/c.ts', 'unaffected', 'src/pay.ts', ''],
  ])
  // `src/c.ts` only imports a type, so it has no place on the map.
  const drawn = nodes.flatMap((node) => (node.type === 'file' && node.impact ? node.file : []))
  expect(drawn.sort()).toEqual(told.flatMap(([file]) => (file === 'src/c.ts' ? [] : file)).sort())
})

test('lists only the lines that call the method of the changed Go type', () => {
  const store = (of: string) => `type ${of}Store struct{}\n\nfunc (s *${of}Store) Close() {\n}\n`
  const repo = scratchRepo({
    'go.mod': 'module shop\n',
    'orders.go': `package shop\n\n${store('Order')}`,
    'carts.go': `package shop\n\n${store('Cart')}`,
    'stop.go':
      'package shop\n\nfunc stop(carts *CartStore, orders *OrderStore) {\n\tcarts.Close()\n\torders.Close()\n}\n',
  })
  writeFiles(repo, { 'orders.go': `package shop\n\n${store('Order').replace('{\n}', '{\n\tone()\n}')}` })
  const { impacted } = analyze(repo, { atlas: null })
  expect(impacted.map(({ impact }) => impact.symbols.map(({ name, line }) => `${name} ${line}`))).toEqual([['Close 5']])
})

test('affects only the files that may read the changed member of an object, struct or class', () => {
  const rates = (vat: number) =>
    `const rates = {\n  vat: ${vat},\n  discounts: {\n    staff: 1,\n    loyal: ${vat},\n  },\n}\nexport default rates\n`
  const texts = (pay: string) => `export const texts = defineMessages({\n  pay: '${pay}',\n  stop: 'Stop',\n})\n`
  const order = (total: string) => `package shop\n\ntype Order struct {\n\tNote  string\n\tTotal ${total}\n}\n`
  const limits = (items: number) =>
    `class Limits:\n    ITEMS = ${items}\n    "For each order"\n\n    NOTES = 1\n\n    class Size(Enum):\n        S = ${items}\n\n    (\n        LOW,${items === 5 ? '' : '\n        NORMAL,'}\n        HIGH,\n    ) = range(${items})\n`
  const using = (code: string) => `import rates from './rates'\n${code}\n`
  const repo = scratchRepo({
    'src/rates.ts': rates(1),
    'src/texts.ts': texts('Pay'),
    'src/pay.ts': "import { texts } from './texts'\nshow(texts.pay)\n",
    'src/stop.ts': "import { texts } from './texts'\nshow(texts.stop)\n",
    'src/a.ts': using('pay(rates.vat)'),
    'src/b.ts': using('pay(rates.discounts.staff)'),
    'src/c.ts': using('const { all } = rates'),
    'src/e.ts': using('show(rates.discounts)'),
    'src/d.ts': using('pay(rates[kind])'),
    'go.mod': 'module shop\n',
    'order.go': order('int'),
    'show.go': 'package shop\n\nfunc show(order *Order) string {\n\treturn order.Note\n}\n',
    'sum.go': 'package shop\n\nfunc sum(order *Order) {\n\tadd(order.Total)\n}\n',
    'shop/limits.py': limits(5),
    'shop/items.py': 'from .limits import Limits\ncheck(Limits.ITEMS)\n',
    'shop/notes.py': 'from .limits import Limits\ncheck(Limits.NOTES)\n',
    'shop/low.py': 'from .limits import Limits\ncheck(Limits.LOW)\n',
    'shop/high.py': 'from .limits import Limits\ncheck(Limits.HIGH)\n',
    'shop/sizes.py': 'from .limits import Limits\ncheck(Limits.Size.S)\n',
  })
  writeFiles(repo, {
    'src/texts.ts': texts('Buy'),
    'src/rates.ts': rates(2),
    'order.go': order('float64'),
    'shop/limits.py': limits(9),
  })
  const { impacted } = analyze(repo, { atlas: null })
  const affected = impacted.flatMap(({ file, impact }) => (impact.kind === 'affected' ? file : []))
  expect(affected).toEqual([
    'shop/high.py',
    'shop/items.py',
    'shop/sizes.py',
    'src/a.ts',
    'src/d.ts',
    'src/e.ts',
    'src/pay.ts',
    'sum.go',
  ])
})

test('affects the files that inherit changed methods, or hand the class to a framework', () => {
  const texts = (call: string) => ({
    'shop/rows.py': `class Row:\n    def save(self):\n        ${call}()\n`,
    'shop/views.py': `class Orders(View):\n    def get(self, request):\n        ${call}()\n`,
  })
  const repo = scratchRepo({
    ...texts('one'),
    'shop/order.py': 'from .rows import Row\n\nclass Order(Row):\n    pass\n',
    'shop/list.py': 'from .rows import Row\n\ndef list(row: Row):\n    return row\n',
    'shop/urls.py': "from .views import Orders\n\nurlpatterns = [path('', Orders.as_view())]\n",
    // It only passes the class on.
    'shop/__init__.py': 'from .rows import Row\n',
  })
  writeFiles(repo, texts('two'))
  const { impacted } = analyze(repo, { atlas: null })
  expect(impacted.map(({ file, impact }) => [file, impact.kind])).toEqual([
    ['shop/order.py', 'affected'],
    ['shop/urls.py', 'affected'],
    ['shop/list.py', 'unaffected'],
  ])
})

test('affects only the code that may use an edited function of an object, enum or class', () => {
  const texts = (call: string, state: string, result = '') => ({
    'src/orders.ts': `const find = () => one()\nconst pay = () => ${call}()\n\nconst orders = {\n  find,\n  pay,\n}\nexport default orders\n`,
    'src/carts.ts': `const find = () => one()\nconst pay = () => ${call}()\n\nexport const createCarts = () => wrap({ find, pay })\nexport type Carts = ReturnType<typeof createCarts>\n`,
    'shop/rates.py': `def vat():\n    return ${call}()\n\n\nRATES = {\n    "vat": vat,\n}\n`,
    'src/state.ts': `export enum State {\n  Open = 'open',\n  Paid = '${state}',\n}\n`,
    'src/listen.ts': `export function listen(run: Run) {\n  all.push(run)\n${result}}\n`,
    'shop/views/client.py': `class Page(View):\n    pass\n\n\nclass State(Enum):\n    paid = text("${state}")\n\n\nclass Client:\n    LIMIT = 1\n    STATE = "${state}"\n\n    def find(self):\n        one()\n\n    def pay(self):\n        ${call}()\n`,
    'shop/limits.py': `class Settings(Base):\n    LIMIT = 1\n${result && '    PAGE = 5\n'}`,
  })
  const repo = scratchRepo({
    ...texts('one', 'paid'),
    'src/finds.ts': "import orders from './orders'\norders.find()\n",
    'src/pays.ts': "import orders from './orders'\norders.pay()\n",
    'src/all.ts': "import orders from './orders'\nserve(orders)\n",
    'src/cart-finds.ts': "import type { Carts } from './carts'\nexport const find = (carts: Carts) => carts.find()\n",
    'src/cart-pays.ts': "import type { Carts } from './carts'\nexport const buy = (carts: Carts) => carts.pay()\n",
    'shop/total.py': 'from shop.rates import RATES\n\nshow(RATES.get("vat"))\n',
    'src/typed.ts': "import { State } from './state'\nexport const states = (...all: State[]) => all.length\n",
    'src/column.ts': "import { State } from './state'\nexport const column = { enum: State }\n",
    'src/start.ts': "import { listen } from './listen'\nlisten(log)\n",
    'shop/finds.py': 'from shop.views.client import Client\n\nclient = Client()\nclient.find()\n',
    'shop/paid.py': 'from shop.views.client import State\n\nshow(State.paid)\n',
    'shop/most.py': 'from shop.views.client import Client\n\nshow(Client.LIMIT)\n',
    'shop/pays.py': 'from shop.views.client import Client\n\nclient = Client()\nclient.pay()\n',
    'shop/local.py': 'from shop.limits import Settings\n\nclass Local(Settings):\n    LIMIT = 2\n',
  })
  writeFiles(repo, texts('two', 'done', '  return () => all.remove(run)\n'))
  const { impacted } = analyze(repo, { atlas: null })
  const affected = impacted.flatMap(({ file, impact }) => (impact.kind === 'affected' ? file : []))
  expect(affected.sort()).toEqual([
    'shop/paid.py',
    'shop/pays.py',
    'shop/total.py',
    'src/all.ts',
    'src/cart-pays.ts',
    'src/column.ts',
    'src/pays.ts',
  ])
})

test('leaves out the files that use other parts of a class, an application or a struct', () => {
  const sorted = 'type Sorted []Order\n\nfunc (s Sorted) Len() int {\n\treturn len(s)\n}\n'
  const texts = (call: string, tag: string) => ({
    'shop/views.py': `class Orders(View):
    def get(self, request):
        ${call}()

    def total(self):
        return 1
`,
    'shop/web.py': `app = Flask(__name__)\n\n@app.route('/')\ndef home():\n    ${call}()\n`,
    'shop/rows.py': `class Row(Model):\n    pass\n${call === 'one' ? '' : '\n    def merge(self):\n        one()\n'}`,
    'shop/paths.py': `class Paths:\n    orders = ROOT / 'orders'\n${call === 'one' ? '' : "    carts = ROOT / 'carts'\n"}`,
    'src/admin.tsx': `export function Admin() {\n  return <p>${call}</p>\n}\n`,
    'src/valid.ts': `export const order = z.object({
  id: z.string().min(${call === 'one' ? 1 : 2}),
  total: z.${call === 'one' ? 'string' : 'number'}(),
})
export type Order = z.infer<typeof order>
`,
    'src/can.ts': `export const useRights = () => {
  const can = {
    pay: () => ${call}(),
    read: () => true,
  }
  return {
    can,
  }
}
`,
    'cmd/root.go': `package cmd\n\nvar rootCmd = &cobra.Command{\n\tUse: "${call}",\n}\n`,
    'rows.go': `package shop\n\n${call === 'one' ? sorted : ''}`,
    'lists.go': `package shop\n\n${call === 'one' ? '' : sorted}`,
    'order.go': `package shop\n\ntype Order struct {\n\tID int \`json:"${tag}"\`\n}\n`,
    'cart.go': `package shop\n\ntype Cart struct {\n\tID int \`json:"id" jsonschema:"title=${tag}"\`\n}\n`,
  })
  const repo = scratchRepo({
    ...texts('one', 'id'),
    'shop/urls.py': "from .views import Orders\n\nurlpatterns = [path('', Orders.as_view())]\n",
    'shop/total.py': 'from .views import Orders\n\ntotal = Orders().total()\n',
    'shop/serve.py': 'from .web import app\n\nserve(app)\n',
    'shop/log.py': 'from .web import app\n\napp.logger.info("Hello")\n',
    'shop/order.py': 'from .rows import Row\n\nclass Order(Row):\n    pass\n',
    'shop/files.py': 'from .paths import Paths\n\nlist(Paths.orders)\n',
    'src/page.tsx':
      "import { Admin } from './admin'\nexport const Page = () => (\n  <>\n    <title>Admin</title>\n    <Admin />\n  </>\n)\n",
    'src/menu.ts':
      "import { Admin } from './admin'\n// <menu>\nexport const menu = isOpen ? Admin : undefined\n// </menu>\n",
    'src/parse.ts': "import { order } from './valid'\norder.parse(1)\n",
    'src/type.ts': "import type { Order } from './valid'\nexport const show = (order: Order) => order.id\n",
    'src/sum.ts': "import type { Order } from './valid'\nexport const sum = (order: Order) => order.total * 2\n",
    'src/reads.ts': "import { useRights } from './can'\nconst { can } = useRights()\ncan.read()\n",
    'src/pays.ts': "import { useRights } from './can'\nconst { can } = useRights()\ncan.pay()\n",
    'go.mod': 'module shop\n',
    'cmd/list.go': 'package cmd\n\nfunc init() {\n\trootCmd.AddCommand(listCmd)\n}\n',
    'cmd/run.go': 'package cmd\n\nfunc Run() {\n\trootCmd.Execute()\n}\n',
    'sort.go': 'package shop\n\nfunc sortAll(all []Order) {\n\tsort.Sort(Sorted(all))\n}\n',
    'read.go': 'package shop\n\nfunc read(body []byte) {\n\torder := Order{}\n\tjson.Unmarshal(body, &order)\n}\n',
    'show.go': 'package shop\n\nfunc show(order *Order) string {\n\treturn text(order.ID)\n}\n',
    'load.go': 'package shop\n\nfunc load(body []byte) {\n\tcart := Cart{}\n\tjson.Unmarshal(body, &cart)\n}\n',
    'docs.go': 'package shop\n\nfunc document() {\n\tprint(jsonschema.Reflect(&Cart{}))\n}\n',
  })
  writeFiles(repo, texts('two', 'order_id'))
  const { impacted } = analyze(repo, { atlas: null })
  const affected = impacted.flatMap(({ file, impact: { kind, symbols } }) =>
    kind === 'affected' ? `${file} ${symbols.map(({ line }) => line).join()}` : [],
  )
  expect(affected.sort()).toEqual([
    'cmd/run.go 4',
    'docs.go 4',
    'read.go 4',
    'shop/serve.py 3',
    'shop/urls.py 3',
    'src/menu.ts 3',
    'src/page.tsx 5',
    'src/parse.ts 2',
    'src/pays.ts 2',
    'src/sum.ts 2',
  ])
})

test('affects only the forms of a model if options for forms change, and nothing if fields move', () => {
  const models = (length: number, fields: readonly string[]) => `class Order(Model):
    note = CharField(max_length=${length})
    ${fields.join('\n    ')}

    def show(self):
        return self.note


class Cart(Model):
    name = CharField()
`
  const repo = scratchRepo({
    'shop/rows.py': models(50, ['total = IntegerField()', 'count = IntegerField()']),
    'shop/form.py':
      'from .rows import Order\n\nclass OrderForm(ModelForm):\n    class Meta:\n        model = Order\n        fields = ["note"]\n',
    'shop/list.py':
      'from .rows import Order\n\ndef notes():\n    return [order.note for order in Order.objects.all()]\n',
    'shop/sum.py': 'from .rows import Order\n\ndef total():\n    order: Order = find()\n    return order.total\n',
  })
  writeFiles(repo, { 'shop/rows.py': models(90, ['count = IntegerField()', 'total = IntegerField()']) })
  const { impacted } = analyze(repo, { atlas: null })
  expect(impacted.flatMap(({ file, impact }) => (impact.kind === 'affected' ? file : []))).toEqual(['shop/form.py'])
})

test('affects only the callers that may read the edited part of a result', () => {
  const texts = (total: string, method: string) => ({
    'src/orders.ts': `export class Orders {
  async find(id: number) {
    if (!id) {
      return {
        id,
        total: ${total},
      }
    }
    return {
      id,
      items: id,
      total: ${total},
    }
  }

  async list(ids: number[]) {
    const found = ids.map((id) => {
      return {
        total: ${total},
      }
    })
    return found
  }
}
`,
    'send.go': `package shop\n\nfunc send() {\n\trun(${method}, url)\n}\n`,
    'role.go': `package shop\n\nfunc role() string {\n\treturn ${method === '"GET"' ? '"admin"' : 'roles.SuperAdmin'}\n}\n`,
  })
  const user = (code: string) =>
    `import { Orders } from './orders'\nexport class User {\n  constructor(private orders: Orders) {}\n  async run() {\n    ${code}\n  }\n}\n`
  const repo = scratchRepo({
    ...texts('0', '"GET"'),
    'src/a.ts': user('const { items } =\n      await this.orders.find(1)'),
    'src/b.ts': user('const order = await this.orders.find(1)\n    show(order.id)'),
    'src/c.ts': user('const order = await this.orders.find(1)\n    show(order)'),
    'src/d.ts': user('const { id, total } = await this.orders.find(1)'),
    'src/e.ts': user('return this.orders.find(1)'),
    'src/f.ts': user('const all = await this.orders.list([])\n    show(all.length)'),
    'go.mod': 'module shop\n',
    'start.go': 'package shop\n\nfunc start() {\n\tsend()\n}\n',
    'user.go': 'package shop\n\nfunc user() {\n\tshow(role())\n}\n',
  })
  writeFiles(repo, texts('null', 'http.MethodGet'))
  const { impacted } = analyze(repo, { atlas: null })
  const affected = impacted.flatMap(({ file, impact }) => (impact.kind === 'affected' ? file : []))
  expect(affected.sort()).toEqual(['src/c.ts', 'src/d.ts', 'src/e.ts', 'src/f.ts', 'user.go'])
})

test('affects only the files that may depend on the edited part of a store, service or schema', () => {
  const store = (price: string) =>
    `export const useCart = defineStore('cart', () => {
  const items = ref([])
  const total = computed(() => sum(items.value))
  const label = computed(() => \`\${total.value} ${price}\`)
  function show() {
    return label.value
  }
  return { items, total, label, show }
})
`
  const mailer = (port: number) =>
    `export class Mailer {\n  constructor() {\n    this.client = connect(${port})\n  }\n  send() {}\n}\n`
  const prices = (currency: string, rate: number) => `export class Prices {
  private currency = '${currency}'

  constructor(config: Config) {
    if (config.rate) {
      this.rate = config.rate * ${rate}
    }
  }

  show() {
    return \`\${this.total()} \${this.currency}\`
  }

  total() {
    return this.rate
  }

  count() {
    return 1
  }
}
`
  const priceUser = (code: string) =>
    `import { Prices } from './prices'\nexport const one = (prices: Prices) => ${code}\n`
  const order = (total: string) => `class Order(Model):\n    note: str\n    total: ${total}\n`
  const storeUser = (code: string) => `import { useCart } from './cart'\nconst cart = useCart()\n${code}\n`
  const mailUser = (code: string) => `import { Mailer } from './mailer'\n${code}\n`
  const orderUser = (code: string) => `from .order import Order\n\ndef show(order: Order):\n    return ${code}\n`
  const repo = scratchRepo({
    'src/cart.ts': store('€'),
    'src/mailer.ts': mailer(1),
    'shop/order.py': order('int'),
    'src/uses-show.ts': storeUser('cart.show()'),
    'src/uses-total.ts': storeUser('pay(cart.total)'),
    'src/passes-on.ts': storeUser('provide(cart)'),
    'src/creates.ts': mailUser('new Mailer().send()'),
    'src/injects.ts': mailUser('class Shop {\n  constructor(private mailer: Mailer) {}\n}'),
    'src/prices.ts': prices('€', 1),
    'src/shows.ts': priceUser('prices.show()'),
    'src/sums.ts': priceUser('prices.total()'),
    'src/counts.ts': priceUser('prices.count()'),
    'shop/total.py': orderUser('order.total'),
    'shop/note.py': orderUser('order.note'),
    'shop/sale.py': 'from .order import Order\n\nclass Sale(Order):\n    pass\n',
    'shop/page.py': 'from .order import Order\n\nclass Page(Model):\n    orders: list[Order]\n',
  })
  writeFiles(repo, { 'src/cart.ts': store('$'), 'src/mailer.ts': mailer(2), 'shop/order.py': order('float') })
  const affected = () =>
    analyze(repo, { atlas: null })
      .impacted.flatMap(({ file, impact }) => (impact.kind === 'affected' ? file : []))
      .sort()
  expect(affected()).toEqual([
    'shop/page.py',
    'shop/sale.py',
    'shop/total.py',
    'src/creates.ts',
    'src/passes-on.ts',
    'src/uses-show.ts',
  ])
  runGit(repo, 'commit', '--quiet', '--all', '--message', 'Edited')
  writeFiles(repo, { 'src/prices.ts': prices('$', 1) })
  expect(affected()).toEqual(['src/shows.ts'])
  writeFiles(repo, { 'src/prices.ts': prices('€', 2) })
  expect(affected()).toEqual(['src/shows.ts', 'src/sums.ts'])
})

test('affects only the fields that return the type of an edited resolver', () => {
  const admin = (column: string) =>
    `class Page(View):\n    pass\n\n\nclass OrderAdmin(Admin):\n    columns = ["${column}"]\n\n\nclass Shop(Admins):\n    items = [OrderAdmin]\n`
  const types = (total: number) =>
    `class Page(View):
    pass


class Order(ObjectType):
    total = Int()

    def resolve_total(root, info):
        return ${total}


class Cart(ObjectType):
    order = Field(Order)
`
  const repo = scratchRepo({
    'shop/types.py': types(1),
    'shop/orders.py': 'from .types import Order\n\norder = graphene.Field(\n    Order, required=True\n)\n',
    'shop/carts.py': 'from .types import Cart\n\ncart = graphene.Field(Cart)\n',
    // Without methods
    'shop/admin.py': admin('note'),
    'shop/start.py': 'from .admin import Shop\n\nregister(Shop)\n',
    'shop/nodes.py': 'from .types import Order\n\norders = get_nodes(ids, Order)\n',
  })
  writeFiles(repo, { 'shop/types.py': types(2), 'shop/admin.py': admin('total') })
  const { impacted } = analyze(repo, { atlas: null })
  expect(impacted.flatMap(({ file, impact }) => (impact.kind === 'affected' ? file : []))).toEqual([
    'shop/orders.py',
    'shop/start.py',
  ])
})

test('ignores new fields of an object or a store, and the indexes of a table', () => {
  const texts = (call: string, isOld = false) => ({
    'src/shop.ts': `export const useShop = defineStore('shop', {
  state: () => ({
    name: '',${isOld ? '' : "\n    city: '',"}
  }),
  actions: {
    open() {
      ${call}()
    },
    start() {
      this.open()
    },
    stop() {},
  },
})
`,
    'shop/limits.py': `class Limits:\n    __slots__ = (\n        "least",\n${isOld ? '' : '        "most",\n'}    )\n\n    def __init__(self):\n        self.least = 1\n${isOld ? '' : '        self.most = 2\n'}`,
    'shop/row.py': `class Row(Model):\n    __table_args__ = (\n        Index("${call}"),\n    )\n    note: Column[str]\n`,
  })
  const shopUser = (code: string) => `import { useShop } from './shop'\nconst shop = useShop()\n${code}\n`
  const repo = scratchRepo({
    ...texts('one', true),
    'src/names.ts': shopUser('show(shop.name)'),
    'src/starts.ts': shopUser('shop.start()'),
    'src/stops.ts': shopUser('shop.stop()'),
    'shop/least.py': 'from .limits import Limits\n\nleast = Limits().least\n',
    'shop/notes.py': 'from .row import Row\n\ndef note():\n    return find(Row).note\n',
  })
  writeFiles(repo, texts('two'))
  const { impacted } = analyze(repo, { atlas: null })
  expect(impacted.flatMap(({ file, impact }) => (impact.kind === 'affected' ? file : []))).toEqual(['src/starts.ts'])
})

test('affects only the files that create an object if its constructor changed', () => {
  const mailer = (port: string, parameters: string) =>
    `class Mailer:\n    def __init__(self, ${parameters}):\n        connect(${port})\n`
  const repo = scratchRepo({
    'shop/mailer.py': mailer('1', 'host, user=None'),
    'shop/creates.py': 'from .mailer import Mailer\n\nmailer = Mailer(host)\n',
    'shop/gets.py': 'from .mailer import Mailer\n\ndef send(mailer: Mailer) -> None:\n    mailer.send()\n',
  })
  const impacts = () => analyze(repo, { atlas: null }).impacted.map(({ file, impact }) => `${file} ${impact.kind}`)
  writeFiles(repo, { 'shop/mailer.py': mailer('2', 'host, user=None') })
  expect(impacts()).toEqual(['shop/creates.py affected', 'shop/gets.py unaffected'])
  writeFiles(repo, { 'shop/mailer.py': mailer('port', 'host, port, user=None') })
  expect(impacts()).toEqual(['shop/creates.py breaks', 'shop/gets.py unaffected'])
})

test('breaks the classes that call a method which they no longer inherit', () => {
  const page = (name: string, base = '') => `class Page${base}:\n    def ${name}(self):\n        return 1\n`
  const repo = scratchRepo({
    'shop/page.py': page('title'),
    'shop/calls.py': 'from .page import Page\n\nclass Orders(Page):\n    def show(self):\n        self.title()\n',
    'shop/has.py':
      'from .page import Page\n\nclass Own(Page):\n    def title(self):\n        pass\n\n    def show(self):\n        self.title()\n',
  })
  const broken = () =>
    analyze(repo, { atlas: null }).impacted.flatMap(({ file, impact: { kind, symbols } }) =>
      kind === 'breaks' ? `${file} ${symbols.map(({ line, name }) => `${line} ${name}`).join()}` : [],
    )
  writeFiles(repo, { 'shop/page.py': page('name') })
  expect(broken()).toEqual(['shop/calls.py 5 title'])
  // The new base class may have the method.
  writeFiles(repo, { 'shop/page.py': page('name', '(View)') })
  expect(broken()).toEqual([])
})

test('affects the files that run a whole module', () => {
  const texts = (path: string) => ({
    'src/server.js': `const app = shop()\napp.get('/${path}', list)\nmodule.exports = app\n`,
    'shop/urls.py': `urlpatterns = [\n    path('${path}', list),\n]\n`,
  })
  const repo = scratchRepo({
    ...texts('orders'),
    'src/index.js': "if (isLocal) {\n  require('./server')\n}\n",
    'urls.py': "import shop.urls\n\nurlpatterns = [\n    path('shop/', include(shop.urls)),\n]\n",
  })
  writeFiles(repo, texts('all'))
  const { impacted } = analyze(repo, { atlas: null })
  expect(impacted.map(({ file, impact: { symbols } }) => [file, symbols.map(({ line }) => line)])).toEqual([
    ['src/index.js', [2]],
    ['urls.py', [4]],
  ])
})

test('finds the users of default exports without a name', () => {
  const texts = (rate: number) => ({
    'src/rates.js': `module.exports = {\n  vat: ${rate},\n  staff: 1,\n}\n`,
    'src/total.ts': `export default (order) => {\n  return ${rate}\n}\n`,
    // It only has another name in its own file.
    'src/show.ts': `const show${rate} = () => {\n  one()\n}\nexport default show${rate}\n`,
    'src/tools.js': `const add = () => {}\nmodule.exports = {\n  add,${rate === 1 ? '' : '\n  pay,'}\n}\n`,
  })
  const repo = scratchRepo({
    ...texts(1),
    'src/a.js': "const rates = require('./rates')\npay(rates.vat)\n",
    'src/b.js': "const rates = require('./rates')\npay(rates.staff)\n",
    'src/c.ts': "import sum from './total'\nsum(order)\n",
    'src/d.ts': "import * as all from './total'\nshow(all)\n",
    'src/e.js': "const tools = require('./tools')\ntools.add()\nshow(tools)\n",
    'src/f.ts': "import show from './show'\nshow()\n",
  })
  writeFiles(repo, texts(2))
  const { impacted } = analyze(repo, { atlas: null })
  const affected = impacted.flatMap(({ file, impact: { symbols } }) => symbols.map(({ name }) => [file, name]))
  expect(affected).toEqual([
    ['src/a.js', 'rates'],
    ['src/c.ts', 'sum'],
  ])
})

test('finds the calls that lack a new parameter without a default value', () => {
  const repo = scratchRepo({
    'src/pay.ts': 'export function pay(id: string) {\n  send(id)\n}\n',
    'src/a.ts': "import { pay } from './pay'\npay(1)\n",
  })
  writeFiles(repo, { 'src/pay.ts': 'export function pay(id: string, shop: string) {\n  send(id, shop)\n}\n' })
  const { impacted } = analyze(repo, { atlas: null })
  expect(impacted.map(({ file, impact }) => [file, impact.kind])).toEqual([['src/a.ts', 'breaks']])
})

test('finds the callers of cached functions and of modules with very short names', () => {
  const repo = scratchRepo({
    'src/db.ts': "import { cache } from 'react'\nexport const find = cache(async (id: string) => {\n  return id\n})\n",
    'src/a.ts': "import { find } from './db'\nfind(1)\n",
    'src/pay.js': 'function go() {\n  one()\n}\nmodule.exports = {\n  go,\n  stop,\n}\n',
    'src/c.js': "const pay = require('./pay')\npay.stop()\n",
    'src/b.js': "const pay = require('./pay')\npay.go()\n",
  })
  writeFiles(repo, {
    'src/pay.js': 'function go() {\n  two()\n}\nmodule.exports = {\n  go,\n  stop,\n}\n',
    'src/db.ts':
      "import { cache } from 'react'\nexport const find = cache(async (id: string, shop: string) => {\n  return id\n})\n",
  })
  const { impacted } = analyze(repo, { atlas: null })
  expect(impacted.map(({ file, impact }) => [file, impact.kind])).toEqual([
    ['src/a.ts', 'breaks'],
    ['src/b.js', 'affected'],
    ['src/c.js', 'unaffected'],
  ])
})

test('draws the importers of different files in turn', () => {
  const importers = (name: string, count: number) =>
    Object.fromEntries(
      Array.from({ length: count }, (_, n) => [
        `src/${name}${n}.ts`,
        `import { ${name} } from './${name}'\n${name}()\n`,
      ]),
    )
  const repo = scratchRepo({
    ...importers('alpha', 20),
    ...importers('beta', 2),
    'src/alpha.ts': 'export function alpha() {\n}\n',
    'src/beta.ts': 'export function beta() {\n}\n',
  })
  writeFiles(repo, {
    'src/alpha.ts': 'export function alpha() {\n  one()\n}\n',
    'src/beta.ts': 'export function beta() {\n  one()\n}\n',
  })
  const { impacted, nodes } = analyze(repo, { atlas: null })
  const drawn = nodes.flatMap((node) => (node.type === 'file' && node.impact ? node.label : []))
  expect(impacted).toHaveLength(22)
  expect(drawn).toHaveLength(16)
  expect(drawn.slice(0, 5)).toEqual(['alpha0.ts', 'beta0.ts', 'alpha1.ts', 'beta1.ts', 'alpha10.ts'])
})
