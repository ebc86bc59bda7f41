import { expect, test } from 'vitest'
import { changedWords } from './index-changes.ts'
import { indexPackages } from './packages.ts'

const FILES: Readonly<Record<string, string>> = {
  'go.mod': 'module example.com/shop\n',
  'orders/orders.go': 'package orders\n\nfunc Place() {}\n\nfunc Cancel() {}\n',
  'orders/store.go': `package orders

type Store interface {
	Save()
}

type Archive interface {
	Store
	Load()
}
`,
}

const indexOf = (files: Readonly<Record<string, string>>) =>
  indexPackages(new Set(Object.keys(files)), (path) => files[path] ?? '')

test.each([
  [
    'the body of a function',
    { 'orders/orders.go': 'package orders\n\nfunc Place() { save() }\n\nfunc Cancel() {}\n' },
    [],
  ],
  ['a new function', { 'orders/refund.go': 'package orders\n\nfunc Refund() {}\n' }, ['Refund', 'NewRefund']],
  ['a removed function', { 'orders/orders.go': 'package orders\n\nfunc Place() {}\n' }, ['Cancel', 'NewCancel']],
  [
    'a method that interfaces require',
    { 'postgres/store.go': 'package postgres\n\nfunc (t *table) Save() {}\n' },
    ['Save', 'NewSave', 'Store', 'NewStore', 'Archive', 'NewArchive', 'postgres'],
  ],
  ['another first file of a package', { 'orders/a.go': 'package orders\n' }, ['orders']],
  ['a program', { 'cmd/shop/main.go': 'package main\n\nfunc main() {}\n' }, undefined],
  ['another module', { 'go.mod': 'module example.com/store\n' }, undefined],
])('finds the words that %s affects', (_, edit: Readonly<Record<string, string>>, words) => {
  expect(changedWords(indexOf(FILES), indexOf({ ...FILES, ...edit }))).toEqual(words)
})
