import { expect, test } from 'vitest'
import type { MapBox } from '../../model/map-records.ts'
import { arrange } from './arrangement.ts'
import {
  boxRect,
  columnJumps,
  firstView,
  fitView,
  heldView,
  viewOn,
  withBoxes,
  zoomClass,
  zoomedOn,
  zoomedView,
} from './geometry.ts'

const box = (id: string, x: number, y: number, more: Partial<MapBox> = {}) =>
  ({ id, x, y, compact: false, ...more }) as MapBox
const AREA = { width: 1000, height: 600 }

test('keeps the size and position of a moved box while boxes are compact', () => {
  const order = box('order', 16, 106)
  const moved = arrange({ saved: {}, moving: null }, { box: order, rect: { x: 40, y: 182 } })
  const { saved } = arrange(arrange(moved, { box: order, rect: { width: 300, height: 80 } }), 'drop')
  expect(saved).toEqual({ order: { x: 40, y: 182, w: 300, h: 80 } })
  expect(boxRect(order, saved, false)).toEqual({ x: 40, y: 182, width: 300, height: 80 })
  expect(boxRect(order, saved, true)).toMatchObject({ x: 40, width: 224, height: 28 })
  expect(boxRect(order, saved, true).y).toBeCloseTo(86.2, 1)
  const back = arrange({ saved, moving: null }, { box: order, rect: { x: 16, y: 106, width: 224, height: 60 } })
  expect(arrange(back, 'drop').saved).toEqual({})
  expect(arrange({ saved, moving: null }, 'reset').saved).toEqual({})
})

test('shows an open fold as a low box, and restores its height when it is closed', () => {
  const fold = box('more', 16, 30, { compact: true })
  const { saved } = arrange(arrange({ saved: {}, moving: null }, { box: fold, rect: { y: 40 } }), 'drop')
  expect(boxRect(fold, saved, false).height).toBe(32)
  expect(boxRect({ ...fold, compact: false }, saved, false)).toEqual({ x: 16, y: 40, width: 224, height: 60 })
})

test.each([
  ['shrinks a map that nearly fits', 760, 0.95],
  ['shows the left of a wide map', 1256, 1],
])('%s', (_, x, zoom) => {
  expect(firstView([box('last', x, 30)], { width: 950, height: 600 }).zoom).toBeCloseTo(zoom)
})

test('fits a small map completely, and the beginning of a large one in compact boxes', () => {
  expect(fitView([box('a', 16, 30)], {}, AREA)).toEqual({ x: 372, y: 10, zoom: 1 })
  const rows = Array.from({ length: 100 }, (_, row) => box(`${row}`, 16, 30 + 76 * row))
  const view = fitView(rows, {}, AREA)
  expect(view.zoom).toBe(0.4)
  expect(boxRect(rows[0]!, {}, true).y * view.zoom + view.y).toBeCloseTo(40)
})

test('keeps the selected box in place when zooming in, even if boxes stop being compact', () => {
  const chosen = box('chosen', 760, 1170)
  const far = { x: 0, y: 40, zoom: 0.4 }
  const middle = (view: typeof far) => {
    const { x, y, width, height } = boxRect(chosen, {}, view.zoom < 0.5)
    return [(x + width / 2) * view.zoom + view.x, (y + height / 2) * view.zoom + view.y]
  }
  for (const [at, wanted] of middle(far).entries()) {
    expect(middle(zoomedOn(chosen, {}, far, 1))[at]).toBeCloseTo(wanted)
  }
  expect(zoomedOn(box('first', 760, 30), {}, far, 1).y).toBe(10)
})

test('keeps the map in view when it is zoomed or moved', () => {
  const small = [box('only', 16, 30)]
  const closer = zoomedView({ x: 0, y: 8, zoom: 1 }, 2, AREA)
  expect(withBoxes(small, {}, closer, AREA)).toEqual({ x: -16, y: -20, zoom: 2 })
  expect(heldView(small, {}, START, AREA)).toBe(START)
  expect(heldView(small, {}, { x: -900, y: 5000, zoom: 1 }, AREA)).toEqual({ x: -160, y: 490, zoom: 1 })
})

const rect = (x: number, y: number) => ({ x, y, width: 224, height: 60 })
const START = { x: 0, y: 0, zoom: 1 }
test.each([
  ['stays if the box is visible', rect(16, 36), [rect(2000, 36)], undefined],
  ['leaves room for the column heads', rect(16, 4), [rect(264, 4)], { x: 0, y: 32, zoom: 1 }],
  ['leaves room for the zoom bar', rect(16, 530), [rect(264, 530)], { x: 0, y: -46, zoom: 1 }],
  ['shows no space before the first column', rect(16, 700), [rect(2000, 0)], { x: 0, y: -520, zoom: 1 }],
  ['shows no space after the last column', rect(3000, 100), [rect(16, 100)], { x: -2240, y: 0, zoom: 1 }],
  ['includes the neighbors of the box', rect(900, 100), [rect(1148, 100)], { x: -396, y: 0, zoom: 1 }],
  ['puts the box on the left without enough space', rect(900, 700), [rect(3000, 0)], { x: -750, y: -520, zoom: 1 }],
])('the view %s', (_, focus, neighbors, view) => {
  expect(viewOn([focus], neighbors, { ...rect(16, 0), width: 3208 }, START, AREA)).toEqual(view)
})

test('jumps to columns out of view, the nearest first', () => {
  const columns = [16, 264, 512, 760, 1008, 1256].map((x) => ({ label: `${x}`, x }))
  expect(columnJumps(columns, START, 850)).toEqual({ right: { count: 3, x: 850 - 16 - 224 - 760 } })
  expect(columnJumps(columns, { x: -400, y: 0, zoom: 1 }, 1100)).toEqual({ left: { count: 2, x: 16 - 264 } })
})

test('shows less detail at a smaller zoom', () => {
  expect([0.8, 0.5, 0.49, 0.29].map(zoomClass)).toEqual(['', 'z-mid', 'z-low', 'z-low z-tiny'])
})
