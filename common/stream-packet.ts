import type { StreamPacket, TabState } from './records/browser.ts'

const FRAME = 1
const STATE = 2
/** Bytes of a packet's header: the length of the rest (4) and the kind (1). */
const HEAD = 5
/** Bytes of a frame's width and height in CSS pixels, 2 each, before the image. */
const SIZE = 4

/** Encodes an image of a tab. `width` and `height` are the size of its page in CSS pixels. */
export function framePacket(width: number, height: number, image: Uint8Array): Uint8Array {
  const { bytes, view } = packet(FRAME, SIZE + image.length)
  view.setUint16(HEAD, Math.min(width, 0xffff))
  view.setUint16(HEAD + 2, Math.min(height, 0xffff))
  bytes.set(image, HEAD + SIZE)
  return bytes
}

export function statePacket(state: TabState): Uint8Array {
  const text = new TextEncoder().encode(JSON.stringify(state))
  const { bytes } = packet(STATE, text.length)
  bytes.set(text, HEAD)
  return bytes
}

/**
 * Creates a decoder for a stream of packets. Call it with each chunk; it returns the packets that the chunk completes.
 */
export function packetReader(): (piece: Uint8Array) => StreamPacket[] {
  let pieces: Uint8Array[] = []
  let length = 0
  let wanted = HEAD
  return (piece) => {
    pieces.push(piece)
    length += piece.length
    // Join the chunks only once a packet may be complete, since an image arrives in many chunks.
    if (length < wanted) return []
    const bytes = joined(pieces, length)
    const view = new DataView(bytes.buffer)
    const packets: StreamPacket[] = []
    let at = 0
    for (wanted = HEAD; length - at >= HEAD; wanted = HEAD) {
      wanted = 4 + view.getUint32(at)
      if (length - at < wanted) break
      const packet = read(bytes.subarray(at, at + wanted))
      if (packet) packets.push(packet)
      at += wanted
    }
    pieces = [bytes.subarray(at)]
    length -= at
    return packets
  }
}

function packet(kind: number, body: number): { bytes: Uint8Array; view: DataView } {
  const bytes = new Uint8Array(HEAD + body)
  const view = new DataView(bytes.buffer)
  view.setUint32(0, bytes.length - 4)
  view.setUint8(4, kind)
  return { bytes, view }
}

function read(packet: Uint8Array<ArrayBuffer>): StreamPacket | undefined {
  const view = new DataView(packet.buffer, packet.byteOffset)
  switch (packet[4]) {
    case FRAME: {
      const [w, h] = [view.getUint16(HEAD), view.getUint16(HEAD + 2)]
      return { kind: 'frame', w, h, image: packet.subarray(HEAD + SIZE) }
    }
    case STATE:
      return { kind: 'state', state: JSON.parse(new TextDecoder().decode(packet.subarray(HEAD))) as TabState }
    default:
      return undefined
  }
}

function joined(pieces: readonly Uint8Array[], length: number): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(length)
  let at = 0
  for (const piece of pieces) {
    bytes.set(piece, at)
    at += piece.length
  }
  return bytes
}
