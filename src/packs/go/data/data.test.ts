import { afterEach, describe, expect, test } from 'vitest'
import type { Pack } from '../../contract.ts'
import { gorm } from './gorm.ts'
import { goSql } from './sql.ts'
import { readQueries, sqlc } from './sqlc.ts'

const effects = ({ ops = [] }: Pack, line: string) =>
  ops.flatMap(({ kind, re, target, verb }) => {
    const match = re.exec(line)
    return match ? [`${kind} ${verb(match)} ${target(match)}`] : []
  })

test.each([
  ['db.Model(&Order{}).Where("id = ?", key(of(id))).Update("status", "paid")', ['write UPDATE table:Order']],
  ['db.Table("orders").Model(&order).Delete(nil)', ['write DELETE table:orders']],
  ['r.db.WithContext(ctx).Model(&order).Updates(m)', ['write UPDATE table:order']],
  ['tx.FirstOrCreate(&user, User{Email: e})', ['write INSERT table:user']],
  ['if err := userDB.Where("id = ?", id). Find(&users).Error; err != nil {', ['read SELECT table:users']],
  ['db.Find(&[]models.Order{})', ['read SELECT table:Order']],
  ['db.Where("total > 1").Count(nil)', ['read SELECT table:nil']],
  ['db.Create(newOrder())', ['write INSERT table:gorm']],
  ['db.AutoMigrate(&models.User{}, &Order{})', ['schema ALTER TABLE table:User']],
  ['service.Create(&order)', []],
])('GORM: %s', (line, found) => expect(effects(gorm, line)).toEqual(found))

test.each([
  ['q := sq.Insert("orders").Values(1)', ['write INSERT table:orders']],
  ['psql.Select("id", "total").From("orders")', ['read SELECT table:orders']],
  ['conn.CopyFrom(ctx, pgx.Identifier{"orders"}, columns, rows)', ['write INSERT table:orders']],
  ['maps.Insert("orders")', []],
])('builders: %s', (line, found) => expect(effects(goSql, line)).toEqual(found))

describe('GORM models', () => {
  test('become tables with the names that GORM uses', () => {
    const text = `package models

type Empty struct{}

type OrderItem struct {
	gorm.Model
	CustomerID uint
	APIKey     string // secret
}

type Category struct {
	Name string \`gorm:"unique"\`
}

type Old struct {
	ID uint
}

func (o *Old) TableName() string {
	return "legacy_orders"
}

type Request struct {
	Body string
}

const tableBill = "bill"

type Bill struct {
	ID uint
}

func (*Bill) TableName() string {
	return tableBill
}
`
    expect(gorm.schema?.tables(text, 'models.go')).toEqual([
      {
        name: 'order_items',
        source: 'GORM model',
        line: 5,
        fields: ['customer_id', 'api_key'],
        aliases: ['OrderItem'],
      },
      { name: 'categories', source: 'GORM model', line: 11, fields: ['name'], aliases: ['Category'] },
      { name: 'legacy_orders', source: 'GORM model', line: 15, fields: ['id'], aliases: ['Old'] },
      { name: 'bill', source: 'GORM model', line: 29, fields: ['id'], aliases: ['Bill'] },
    ])
    expect(gorm.schema?.files('order_test.go')).toBe(false)
  })

  test.each([
    ['holds the result of a query', 'Row', 'ID uint64 `gorm:"column:id"`\n\tName string `gorm:"column:name"`'],
    ['is stored in a column', 'Limits', 'Most int\n\tLeast int `gorm:"default:0"`'],
    ['adds fields to a model', 'Answer', 'models.Order\n\tItems []Item `gorm:"-"`'],
    ['is the base of other models', 'BaseModel', 'ID uint `gorm:"primaryKey"`'],
  ])("don't include a struct that %s", (_, name, fields) => {
    const text = `package models\n\ntype ${name} struct {\n\t${fields}\n}\n`
    expect(gorm.schema?.tables(text, 'models.go')).toEqual([])
  })

  test('are followed from the variable with a row to its save', () => {
    const loads = (line: string) => gorm.instances?.loads.map((load) => load.exec(line)?.groups?.model).find(Boolean)
    expect(loads('\tvar order models.Order')).toBe('Order')
    expect(loads('func Ship(ctx context.Context, order *models.Order) error {')).toBe('Order')
    expect(loads('func Ship(orders []*models.Order) error {')).toBe('Order')
    const saves = (line: string) => gorm.instances?.saves('order').test(line)
    expect(saves('db.Save(&order)')).toBe(true)
    expect(saves('db.Save(&orders)')).toBe(false)
  })
})

describe('sqlc', () => {
  const read = (text: string) => readQueries(() => [text])
  afterEach(() => readQueries(() => []))

  test('detects what a generated method does, and to which table', () => {
    read(`-- name: GetOrder :one
-- Update the cache before.
SELECT * FROM public."orders" WHERE id = $1 FOR NO KEY UPDATE SKIP LOCKED;
-- name: GetOrderItems :many
SELECT * FROM items;

-- name: Ship :exec
UPDATE orders SET shipped = (SELECT now() FROM clock);
-- name: One :one
SELECT 1;
`)
    expect(effects(sqlc, 'o, err := q.GetOrder(ctx, id)')).toEqual(['read SELECT table:orders'])
    expect(effects(sqlc, 'q.GetOrderItems(ctx, id)')).toEqual(['read SELECT table:items'])
    expect(effects(sqlc, 'q.Ship(ctx)')).toEqual(['write UPDATE table:orders'])
    expect(effects(sqlc, 'q.GetOrder()')).toEqual([])
    expect(effects(sqlc, 'q.One(ctx)')).toEqual([])
  })

  test('forgets the queries of the previous repository', () => {
    read('-- name: Ship :exec\nDELETE FROM orders')
    expect(effects(sqlc, 'q.Ship(ctx)')).toEqual(['write DELETE table:orders'])
    read('-- name: Pay :exec\nDELETE FROM bills')
    expect(effects(sqlc, 'q.Ship(ctx)')).toEqual([])
  })

  test('reads the generated folders from YAML and JSON configurations', () => {
    expect(sqlc.generated?.outputs('go:\n  out: "internal/store"\n')).toEqual(['internal/store'])
    expect(sqlc.generated?.outputs('{"go": {"out": "internal/db"}}')).toEqual(['internal/db'])
  })
})
