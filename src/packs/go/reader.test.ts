import { expect, test } from 'vitest'
import { declarations, dependencies, functions, importsOf, onlyCode } from './reader.ts'

const TEXT = `package api

import fmt2 "fmt"

import (
	"context"

	. "example.com/shop/dsl"
	_ "github.com/lib/pq"
	"github.com/jackc/pgx/v5"
	"github.com/redis/go-redis/v9"
	"gopkg.in/yaml.v3"
)

type (
	Order struct {
		ID int
	}
	// Not this.
	_ int
)

var _ = fmt2.Println
const Max = 3

func Map[T any](all []T) {
	inner := func() {}
}

func (h *Handler[T]) Create(ctx context.Context) error {
	return nil
}
func (Order) Total () int { return 0 }
`

test('finds functions, methods and declarations with their lines', () => {
  expect(functions(TEXT)).toEqual([
    { name: 'Map', line: 26 },
    { name: 'Handler.Create', line: 30 },
    { name: 'Order.Total', line: 33 },
  ])
  expect(declarations(TEXT)).toEqual([
    { name: 'Order', line: 16 },
    { name: 'Max', line: 24 },
  ])
})

test('returns the name that the file uses for each import', () => {
  expect(importsOf(TEXT).map(({ alias }) => alias)).toEqual(['fmt2', 'context', '.', '_', 'pgx', 'redis', 'yaml_v3'])
})

test('keeps the code between strings that look like comments', () => {
  const text = `r.Get("/static/*", files) // old(
quote := '"'
get("https://example.com", cut)
sql := \`SELECT // "
FROM\` + kept /* gone(
*/ + kept2`
  expect(onlyCode(text)).toBe(`r.Get("", files) 
quote := ""
get(""
sql := "" + kept  + kept2`)
})

test('reads the requirements in a go.mod', () => {
  const text = `module example.com/shop
go 1.22
require github.com/jackc/pgx/v5 v5.5.0
require (
	gorm.io/gorm v1.25.0
	github.com/jinzhu/now v1.1.5 // indirect
)
replace gorm.io/gorm => ../gorm
`
  expect(dependencies(text)).toEqual(['github.com/jackc/pgx', 'gorm.io/gorm'])
})
