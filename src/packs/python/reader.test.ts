import { expect, test } from 'vitest'
import { pythonReader as reader } from './reader.ts'

const files = new Set([
  'backend/app/models.py',
  'backend/app/api/utils.py',
  'backend/utils.py',
  'src/shared/__init__.py',
  'orders/__init__.py',
  'orders/models.py',
  'orders/services.py',
  'orders/api/v1.py',
])

test.each([
  ['backend/app/api/routes.py', 'app.models', 'backend/app/models.py'],
  ['backend/app/api/routes.py', 'utils', 'backend/utils.py'],
  ['backend/app/api/routes.py', 'shared', 'src/shared/__init__.py'],
  ['orders/views.py', '.models', 'orders/models.py'],
  ['orders/api/v1.py', '..', 'orders/__init__.py'],
  ['views.py', '...orders.models', 'orders/models.py'],
  ['views.py', '.', undefined],
  ['orders/views.py', 'django.db', undefined],
])('in %s, resolves %s to %s', (path, spec, file) => {
  expect(reader.resolve(path, spec, files)).toBe(file)
})

test('finds the classes of variables', () => {
  const text = `
class Orders(base.Service[Order, list[int]],  # type: ignore[misc]
    Owned):
    def __init__(self, db: Session, mail: Annotated[Mailer, Depends()]):
        self.carts = Carts(db)
    def stock(self):
        return Stock(self.db)
def get_orders() -> Orders:
    with connect(url) as connection:
        orders = Depends(get_orders)
`
  expect(reader.types?.(text).map((each) => each.join(' '))).toEqual([
    'Orders base.Service 2',
    'Orders Owned 2',
    'db Session 4',
    'mail Mailer 4',
    'carts Carts 5',
    'stock Stock 6',
    'get_orders Orders 8',
    'connection connect 9',
    'orders get_orders 10',
  ])
})

const VIEWS = `from typing import TYPE_CHECKING
if TYPE_CHECKING:  # for the editor
    from .api import v1
from .models import (  # noqa (long)
    Order,
    Item as Line,  # a line :)
)
from . import services, \\
    missing
import orders.models
import orders.models as stored, os
from x import *
`.replaceAll('\n', '\r\n')

test('reads imported names and modules, and recognizes imports of types', () => {
  const at = ['orders/views.py', VIEWS] as const
  expect([...reader.namedImports(...at, files)]).toEqual([
    ['Order', { file: 'orders/models.py', fn: 'Order' }],
    ['Line', { file: 'orders/models.py', fn: 'Item' }],
    ['missing', { file: 'orders/__init__.py', fn: 'missing' }],
  ])
  expect([...reader.moduleImports(...at, files)]).toEqual([
    ['v1', 'orders/api/v1.py'],
    ['services', 'orders/services.py'],
    ['stored', 'orders/models.py'],
  ])
  expect(reader.importedFrom(...at, 'services', files)).toBe('orders/services.py')
  expect(reader.importedFrom(...at, 'Line', files)).toBe('orders/models.py')
  expect(reader.importedFrom(...at, 'Item', files)).toBeUndefined()
  const values = reader.valueImports(VIEWS)
  expect(values).toEqual(expect.arrayContaining(['.models', '.services', 'orders.models', 'os', 'x']))
  expect(values).not.toContain('.api')
  expect(reader.imports(VIEWS)).toEqual(
    expect.arrayContaining(['.api', '.api.v1', '.models', '.models.Item', '.services', 'x']),
  )
  expect(reader.imports(VIEWS)).not.toContain('.')
})

test('ignores local functions with a common name', () => {
  const text = `def place():
    def fail(): ...
class Order:
    def refund(self):
        def fail(): ...
    def fail(self): ...`
  expect(reader.functions(text).map(({ line }) => line)).toEqual([1, 4, 6])
})

test('finds functions at any depth, and declarations in the first column', () => {
  const text = `class Order(Base):
    total = 0
    async def place(self):
MAX_RETRIES: int = 5
if a == b:
def ship(
`
  expect(reader.functions(text)).toEqual([
    { name: 'place', line: 3 },
    { name: 'ship', line: 6 },
  ])
  expect(reader.declarations(text)).toEqual([
    { name: 'Order', line: 1 },
    { name: 'MAX_RETRIES', line: 4 },
  ])
})

test.each([
  ['Django==4.2\ntyping_extensions>=4\n-r base.txt\nredis', ['django', 'typing-extensions', 'redis']],
  ['dependencies = [\n  "fastapi>=0.110",\n  "SQLAlchemy[asyncio]>=2"\n]', ['dependencies', 'fastapi', 'sqlalchemy']],
])('%j depends on %j', (manifest, names) => {
  expect(reader.manifests?.dependencies(manifest)).toEqual(names)
})
