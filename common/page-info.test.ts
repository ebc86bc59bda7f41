import { expect, test } from 'vitest'
import { cleanPage } from './page-info.ts'

const place = { anchor: { node: 0, dx: 0, dy: 0, w: 0, h: 0 }, box: { x: 0, y: 0, w: 0, h: 0 } }

test('drops unknown data about a place, and cuts long values', () => {
  const long = 'x'.repeat(3000)
  const styles = Object.fromEntries(Array.from({ length: 30 }, (_, at) => [`style${at}`, long]))
  const page = cleanPage({
    kind: 'text',
    url: long,
    viewport: { w: 800, h: '600' },
    tag: '',
    component: `Checkout.${long}`,
    quote: long,
    html: 7,
    styles: { 'not a name': 'a', color: 1, ...styles },
    file: 'src/app.tsx',
    line: Number.NaN,
    changed: 'yes',
    anchor: { node: 3, selector: long, dx: 1, dy: Number.POSITIVE_INFINITY },
    secret: 'a',
  })
  expect(page).toEqual({
    ...place,
    kind: 'text',
    url: long.slice(0, 2000),
    viewport: { w: 800, h: 0 },
    component: `Checkout.${long}`.slice(0, 80),
    quote: long.slice(0, 500),
    styles: Object.fromEntries(Array.from({ length: 20 }, (_, at) => [`style${at}`, long.slice(0, 120)])),
    file: 'src/app.tsx',
    anchor: { node: 3, selector: long.slice(0, 300), dx: 1, dy: 0, w: 0, h: 0 },
  })
  expect(cleanPage({ kind: 'area', url: '', component: 'eu' })).toEqual({
    ...place,
    kind: 'area',
    url: '',
    viewport: { w: 0, h: 0 },
  })
})

test.each([null, 'area', { kind: 'other', url: '' }, { kind: 'area' }])('rejects %j', (value) => {
  expect(cleanPage(value)).toBeNull()
})
