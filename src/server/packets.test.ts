import { expect, test } from 'vitest'
import { framePacket, statePacket } from './packets.ts'

test('a live view is packets that tell their length', () => {
  expect([...framePacket(1440, 70_000, Buffer.from([9, 8]))]).toEqual([0, 0, 0, 7, 1, 0x05, 0xa0, 0xff, 0xff, 9, 8])
  const state = { url: 'http://localhost/é', loading: false, back: true, forward: false }
  const bytes = statePacket(state)
  expect([bytes.readUInt32BE(), bytes[4]]).toEqual([bytes.length - 4, 2])
  expect(JSON.parse(bytes.subarray(5).toString())).toEqual(state)
})
