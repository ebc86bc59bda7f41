import type { TabState } from '../../common/records/browser.ts'

const FRAME = 1
const STATE = 2

/** A picture of a watched tab, whose page is this large in CSS pixels. */
export function framePacket(width: number, height: number, image: Uint8Array): Buffer {
  const size = Buffer.alloc(4)
  size.writeUInt16BE(Math.min(width, 0xffff))
  size.writeUInt16BE(Math.min(height, 0xffff), 2)
  return packet(FRAME, size, image)
}

export const statePacket = (state: TabState): Buffer => packet(STATE, Buffer.from(JSON.stringify(state)))

/** The length of what follows in four bytes, the kind in one, and the body: packets follow each other without a gap. */
function packet(kind: number, ...body: readonly Uint8Array[]): Buffer {
  const head = Buffer.alloc(5)
  head.writeUInt32BE(1 + body.reduce((length, part) => length + part.length, 0))
  head.writeUInt8(kind, 4)
  return Buffer.concat([head, ...body])
}
