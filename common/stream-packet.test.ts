import { expect, test } from 'vitest'
import type { StreamPacket } from './records/browser.ts'
import { framePacket, packetReader, statePacket } from './stream-packet.ts'

const state = { url: 'http://localhost/é', loading: false, back: true, forward: false }

test('encodes a live view as packets with their length', () => {
  expect([...framePacket(1440, 70_000, new Uint8Array([9, 8]))]).toEqual([0, 0, 0, 7, 1, 5, 0xa0, 0xff, 0xff, 9, 8])
  expect(new TextDecoder().decode(statePacket(state).subarray(5))).toBe(JSON.stringify(state))
})

test.each([1, 3, 7, 50, 1000])('decodes a stream that arrives in chunks of %i bytes', (size) => {
  const image = new Uint8Array(200).fill(7)
  const sent = [
    statePacket(state),
    framePacket(320, 240, image),
    framePacket(1, 2, new Uint8Array()),
    statePacket(state),
  ]
  const stream = Uint8Array.from(sent.flatMap((packet) => [...packet]))
  const read = packetReader()
  const packets: StreamPacket[] = []
  for (let at = 0; at < stream.length; at += size) packets.push(...read(stream.subarray(at, at + size)))
  expect(packets).toEqual([
    { kind: 'state', state },
    { kind: 'frame', w: 320, h: 240, image },
    { kind: 'frame', w: 1, h: 2, image: new Uint8Array() },
    { kind: 'state', state },
  ])
})
