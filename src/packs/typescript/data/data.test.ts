import { expect, test } from 'vitest'
import type { Pack } from '../../contract.ts'
import { drizzle } from './drizzle.ts'
import { knex } from './knex.ts'
import { kysely } from './kysely.ts'
import { mongodb } from './mongodb.ts'
import { prisma } from './prisma.ts'
import { sequelize } from './sequelize.ts'
import { supabase } from './supabase.ts'
import { typeorm } from './typeorm.ts'

test.each<[Pack, line: string, effect: string | undefined]>([
  [prisma, 'await this.prisma.order.updateMany({ data })', 'UPDATE order'],
  [prisma, 'tx.orderItem.findMany()', 'SELECT orderItem'],
  [prisma, 'this.prismaService.order.delete({ where })', 'DELETE order'],
  [prisma, 'prisma.order.findUniqueOrThrow({ where })', 'SELECT order'],
  [prisma, 'this.orders.model.order.findFirst({ where })', 'SELECT order'],
  [knex, `knex('orders').where({ id }).del()`, 'DELETE orders'],
  [knex, `knex('orders').where({ id }).first()`, 'SELECT orders'],
  [knex, `knex('orders').where({ id })`, undefined],
  [knex, `await db('orders').where({ id }).update({ paid })`, 'UPDATE orders'],
  [knex, `await knex.schema.createTable('orders', (table) => {`, 'CREATE TABLE orders'],
  [knex, `    .alterTable('orders', (table) => {`, 'ALTER TABLE orders'],
  [typeorm, 'orderRepository.save(order)', 'INSERT order'],
  [typeorm, 'this.orderRepo.softDelete(id)', 'DELETE order'],
  [typeorm, 'this.items.save(); repository.save(order); repo.find()', undefined],
  [typeorm, 'db.getRepository(Order).save(order)', 'INSERT Order'],
  [typeorm, 'this.connection.getRepository(ctx, Order).find()', 'SELECT Order'],
  [typeorm, 'await this.manager.find(Order, { where })', 'SELECT Order'],
  [sequelize, 'Order.destroy({ where })', 'DELETE Order'],
  [sequelize, 'Order.findOrCreate({ where })', 'INSERT Order'],
  [sequelize, 'Order.find({})', 'SELECT Order'],
  [sequelize, 'Files.find((file) => file.id === id); this.Files.find({ id })', undefined],
  [sequelize, 'this.OrderModel.find({ id })', 'SELECT Order'],
  [mongodb, 'OrderModel.findByIdAndDelete(id)', 'DELETE Order'],
  [mongodb, 'Order.find({ paid: false }).remove()', 'DELETE Order'],
  [mongodb, 'return new this.orderModel(order).save()', 'INSERT order'],
  [mongodb, `db.collection('orders').insertOne(order)`, undefined],
  [drizzle, 'tx.insert(ordersTable).values(row)', 'INSERT orders'],
  [drizzle, 'db.query.orders.findFirst()', 'SELECT orders'],
  [drizzle, 'db.select().from(orderItems)', 'SELECT orderItems'],
  [drizzle, '    .from(orderSchema)', 'SELECT order'],
  [drizzle, 'Array.from(orders)', undefined],
  [drizzle, '    .update(schema.orders)', 'UPDATE orders'],
  [drizzle, 'seen.delete(order)', undefined],
  [kysely, `db.updateTable('orders as o')`, 'UPDATE orders'],
  [kysely, `db.replaceInto('orders')`, 'REPLACE orders'],
  [kysely, `db.selectFrom("orders")`, 'SELECT orders'],
  [supabase, `supabase.from('orders').select('*')`, 'SELECT orders'],
  [supabase, `supabase.from('orders').upsert(row)`, 'UPSERT orders'],
  [supabase, `setDoc(doc(db, 'orders', id), data)`, 'UPSERT orders'],
  [supabase, `firestore.collection('orders').doc(id).add(data)`, 'INSERT orders'],
  [supabase, `getDocs(query(collection(db, 'orders')))`, 'SELECT orders'],
])('$name in %s', (pack, line, effect) => {
  const [found] = (pack.ops ?? []).flatMap((rule) => {
    const match = rule.re.exec(line)
    return match ? `${rule.verb(match)} ${rule.target(match).replace(/^table:/, '')}` : []
  })
  expect(found).toBe(effect)
})

const PRISMA = `datasource db {
  provider = "postgresql"
}
model PointTransaction {
  id    Int @id
  total Decimal @db.Decimal(10, 2)
  // a note

  @@index([total])
  @@map("point_transactions")
}
model Order {
  id Int
}`

const DRIZZLE = `export const orders = pgTable('orders', {
  id: serial('id').primaryKey(),
  total: numeric('total', {
    precision: 10,
  }),
  paid: boolean('paid'),
})
export const notes = sqliteTable("notes", (t) => ({ id: t.int() }))
const more = {
  other: 1,
}
export const people = pgTable('user', { id: serial('id') })`

const SEQUELIZE = `const Order = sequelize.define('Order', { at: { defaultValue: now() } })
const Item = sequelize.define('Item', {}, { tableName: 'order_items' })`

const SEQUELIZE_CLASSES = `class Order extends Model {}
Order.init({ total: DataTypes.INTEGER }, { sequelize, modelName: 'order' })
@Table({ tableName: 'order_items' })
export default class Item extends Model {}`

const TYPEORM = `@Entity('orders')
export class Order {}
@Entity() class Item {}
@Entity({ name: 'notes', schema: 'shop' })
@Index(['id'])
export class Note {}`

const KNEX = `exports.up = (knex) =>
  knex.schema.createTable('orders', (table) => {
    table.increments('id')
    table.integer('total').notNullable()
    table.index('total')
  })
exports.down = (knex) => knex.schema.dropTable('orders')`

test.each<[Pack, path: string, text: string, tables: object[]]>([
  [
    prisma,
    'prisma/schema.prisma',
    PRISMA,
    [
      { name: 'point_transactions', line: 4, fields: ['id', 'total'], aliases: ['PointTransaction'] },
      { name: 'Order', line: 12, fields: ['id'] },
    ],
  ],
  [
    drizzle,
    'src/db/schema.ts',
    DRIZZLE,
    [
      { name: 'orders', line: 1, fields: ['id', 'total', 'paid'] },
      { name: 'notes', line: 8, fields: ['id'] },
      { name: 'user', line: 12, fields: ['id'], aliases: ['people'] },
    ],
  ],
  [
    sequelize,
    'src/models/order.js',
    SEQUELIZE,
    [
      { name: 'Order', line: 1, aliases: ['Order', 'Orders'] },
      { name: 'order_items', line: 2, aliases: ['Item'] },
    ],
  ],
  [
    sequelize,
    'src/models/order.ts',
    SEQUELIZE_CLASSES,
    [
      { name: 'order_items', line: 3, aliases: ['Item'] },
      { name: 'order', line: 2, aliases: ['Order', 'order', 'orders'] },
    ],
  ],
  [
    mongodb,
    'src/orders/order.schema.ts',
    "@Schema({ collection: 'orders' })\nexport class Order {}",
    [{ name: 'orders', line: 1, aliases: ['Order'] }],
  ],
  [
    mongodb,
    'src/OrderModel.ts',
    `export const Orders = mongoose.model<Order>('Order', schema)\nmongoose.model('Item', items)`,
    [
      { name: 'Order', line: 1, aliases: ['Orders'] },
      { name: 'Item', line: 2 },
    ],
  ],
  [
    typeorm,
    'src/entities/order.ts',
    TYPEORM,
    [
      { name: 'orders', line: 1, aliases: ['Order'] },
      { name: 'Item', line: 3, aliases: ['Item'] },
      { name: 'notes', line: 4, aliases: ['Note'] },
    ],
  ],
  [knex, 'db/migrations/1_orders.js', KNEX, [{ name: 'orders', line: 2, fields: ['id', 'total'] }]],
])('$name tables in %s', (pack, path, text, tables) => {
  expect(pack.schema?.files(path)).toBe(true)
  expect(pack.schema?.files('src/main.test.ts')).toBe(false)
  const found = pack.schema?.tables(text, path).map(({ source: _, ...table }) => table)
  expect(found).toEqual(tables)
})

test.each(['src/db/schema.ts', 'src/schema/orders.ts', 'orders.schema.ts', 'db/Tables.js'])(
  'looks for Drizzle tables in %s',
  (path) => expect(drizzle.schema?.files(path)).toBe(true),
)
