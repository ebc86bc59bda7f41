import { expect, test } from 'vitest'
import type { Pack } from '../../contract.ts'
import { alembic } from './alembic.ts'
import { djangoOrm } from './django.ts'
import { sqlalchemy } from './sqlalchemy.ts'

const tables = (pack: Pack, text: string, path = 'app/db.py') =>
  pack.schema?.tables(text, path).map(({ name, line, fields, aliases }) => ({ name, line, fields, aliases }))

test('finds Django models', () => {
  const text = `class Dated(models.Model):
    class Meta:
        abstract = True
class Order(Dated, TimeStampedModel):
    status = models.CharField(max_length=20)
    def total(self): pass
class Item(models.Model):
    class Meta:
        db_table = "items"
class Row(Base):
    id = 1
`
  const others = 'from pydantic import BaseModel\nclass OrderOut(BaseModel):\n'
  expect(tables(djangoOrm, others, 'shop/models.py')).toEqual([])
  expect(tables(djangoOrm, `${others}class Sale(models.Model):`, 'models.py')).toHaveLength(1)
  expect(tables(djangoOrm, text, 'shop/models/order.py')).toEqual([
    { name: 'shop_order', line: 4, fields: ['status'], aliases: ['Order'] },
    { name: 'items', line: 7, fields: [], aliases: ['Item'] },
  ])
  expect(tables(djangoOrm, 'class OrderItem(models.Model):', 'models.py')?.[0]?.name).toBe('orderitem')
  const labeled = 'class Fee(models.Model):\n    class Meta:\n        app_label = "shop"\n'
  expect(tables(djangoOrm, labeled, 'shop/fees/models.py')?.[0]?.name).toBe('shop_fee')
  expect(['shop/models.py', 'models/order.py', 'shop/views.py'].map(djangoOrm.schema!.files)).toEqual([
    true,
    true,
    false,
  ])
})

test('finds SQLAlchemy models and tables', () => {
  const text = `class Order(Base):
    __tablename__ = "orders"
    id: Mapped[int] = mapped_column(primary_key=True)
    total = db.Column(db.Integer)
class OrderItem(db.Model):
class Hero(SQLModel, table=True):
    name: str = Field(index=True)
class HeroBase(SQLModel):
class Villain(HeroBase, table=True):
links = Table("links", metadata, Column("id"))
`
  expect(tables(sqlalchemy, text)).toEqual([
    { name: 'orders', line: 1, fields: ['id', 'total'], aliases: ['Order'] },
    { name: 'order_item', line: 5, fields: [], aliases: ['OrderItem'] },
    { name: 'hero', line: 6, fields: ['name'], aliases: ['Hero'] },
    { name: 'villain', line: 9, fields: [], aliases: ['Villain'] },
    { name: 'links', line: 10 },
  ])
})

test('reads the columns of an Alembic table only from its own call', () => {
  const text = `    op.create_table('notes', sa.Column('text', sa.Text))
    op.create_table(
        'orders',
        sa.Column('id', sa.Integer()),
        sa.Column('total', sa.Numeric),
    )
    op.add_column('notes', sa.Column('at', sa.Date))`
  expect(tables(alembic, text)).toEqual([
    { name: 'notes', line: 1, fields: ['text'] },
    { name: 'orders', line: 2, fields: ['id', 'total'] },
  ])
})

test.each([
  [djangoOrm, 'order = Order.objects.get(pk=pk)', 'order Order', 'order.save()'],
  [djangoOrm, 'order: Order = await aget_object_or_404(Order, pk=pk)', 'order Order', 'await order.asave()'],
  [djangoOrm, 'for order in Order.objects.filter(paid=False):', 'order Order', 'order.save()'],
  [djangoOrm, 'def ship(order: Order, by: User) -> None', 'order Order, by User', 'order.save()'],
  [sqlalchemy, 'order = self.db.get(Order, order_id)', 'order Order', 'session.commit()'],
  [sqlalchemy, 'order = session.scalars(select(Order).where(x)).one()', 'order Order', 'self.db.merge(order)'],
  [sqlalchemy, 'async for order in await Order.query.all():', 'order Order', 'db.session.flush()'],
])('%o: %s', (pack, line, bound, save) => {
  const { loads = [], saves } = pack.instances ?? {}
  const rows = loads.flatMap((form) => [...line.matchAll(new RegExp(form, 'g'))])
  const names = new Set(rows.map(({ groups }) => `${groups?.name} ${groups?.model}`))
  expect([...names].join(', ')).toBe(bound)
  expect(saves?.('order').test(save)).toBe(true)
  expect(saves?.('order').test('reorder.save()')).toBe(false)
})

test('tells apart the saving of a Django row and that of a file', () => {
  const saves = djangoOrm.instances!.saves('image')
  expect(["image.save(update_fields=['name'])", "image.save(buffer, 'PNG')"].map((line) => saves.test(line))).toEqual([
    true,
    false,
  ])
})

test.each([
  ['db_session.add(refund)', 'INSERT refund'],
  ['self.session.merge(models.Order(id=1))', 'INSERT Order'],
  ['async_session.add_all([Order(id=n) for n in ids])', 'INSERT Order'],
  ['db.query(models.Order).filter_by(id=1).delete()', 'DELETE Order'],
  ['Order.query.filter(Order.old).update({"paid": True})', 'UPDATE Order'],
  ['orders = session.scalars(select(Order.id))', 'SELECT Order'],
  ['seen.add(order)', ''],
  ['cache.delete(key)', ''],
])('SQLAlchemy: %s', (line, effect) => {
  const found = sqlalchemy.ops?.flatMap(({ re, target, verb }) => {
    const match = re.exec(line)
    return match ? `${verb(match)} ${target(match).slice('table:'.length)}` : []
  })
  expect(found?.[0] ?? '').toBe(effect)
})
