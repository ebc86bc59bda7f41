const MOST = 256 * 1024

const HEAD_END = '\r\n\r\n'
const [CONTINUATION, TEXT, CONTROL] = [0, 1, 8]

interface Frame {
  isLast: boolean
  kind: number
  mask?: Buffer
  /** The length of its head, and of what follows it. */
  head: number
  length: number
}

/**
 * Reads the text messages on one direction of a WebSocket connection. Larger messages are skipped without being held: they
 * are pictures. The bytes themselves are never changed.
 */
export class WsReader {
  readonly #onText: (text: string) => void
  #afterHead: boolean
  /** What came since the last whole frame, joined only once there are `#wanted` bytes. */
  #pieces: Buffer[] = []
  #length = 0
  #wanted = 1
  /** How much is still to come of a skipped frame. */
  #skip = 0
  /** The rest of a message is skipped, too. */
  #dropping = false
  #parts: Buffer[] = []
  #size = 0

  /** `afterHead` tells that an HTTP answer's head comes first. */
  constructor(onText: (text: string) => void, afterHead = false) {
    this.#onText = onText
    this.#afterHead = afterHead
  }

  push(chunk: Buffer): void {
    const skipped = Math.min(this.#skip, chunk.length)
    this.#skip -= skipped
    if (skipped === chunk.length) return
    this.#pieces.push(skipped === 0 ? chunk : chunk.subarray(skipped))
    this.#length += chunk.length - skipped
    if (this.#length < this.#wanted) return
    const bytes = this.#pieces.length === 1 ? this.#pieces[0]! : Buffer.concat(this.#pieces, this.#length)
    const rest = bytes.subarray(this.#read(bytes))
    this.#pieces = rest.length === 0 ? [] : [rest]
    this.#length = rest.length
  }

  /** Reads all whole frames, and gives where the first that isn't whole begins. */
  #read(bytes: Buffer): number {
    let at = 0
    if (this.#afterHead) {
      const end = bytes.indexOf(HEAD_END)
      this.#wanted = bytes.length + 1
      if (end === -1) return 0
      this.#afterHead = false
      at = end + HEAD_END.length
    }
    for (;;) {
      const frame = frameAt(bytes, at)
      const here = bytes.length - at
      this.#wanted = here + 1
      if (!frame) return at
      const whole = frame.head + frame.length
      if (frame.kind < CONTROL && (this.#dropping || this.#size + frame.length > MOST)) {
        this.#forget()
        this.#dropping = !frame.isLast
        if (here <= whole) {
          this.#skip = whole - here
          this.#wanted = 1
          return bytes.length
        }
      } else {
        this.#wanted = whole
        if (here < whole) return at
        this.#take(frame, bytes.subarray(at + frame.head, at + whole))
      }
      at += whole
    }
  }

  #take({ kind, isLast, mask }: Frame, payload: Buffer): void {
    const isText = kind === TEXT || (kind === CONTINUATION && this.#parts.length > 0)
    if (!isText) return
    this.#parts.push(mask ? unmasked(payload, mask) : payload)
    this.#size += payload.length
    if (!isLast) return
    const text = this.#parts.length === 1 ? this.#parts[0]! : Buffer.concat(this.#parts)
    this.#forget()
    this.#onText(text.toString())
  }

  #forget(): void {
    this.#parts = []
    this.#size = 0
  }
}

/** Undefined while its head isn't whole. */
function frameAt(bytes: Buffer, at: number): Frame | undefined {
  const [first, second] = [bytes[at], bytes[at + 1]]
  if (first === undefined || second === undefined) return undefined
  const short = second & 0x7f
  const lengthBytes = short === 127 ? 8 : short === 126 ? 2 : 0
  const isMasked = second > 0x7f
  const head = 2 + lengthBytes + (isMasked ? 4 : 0)
  if (bytes.length - at < head) return undefined
  return {
    isLast: first > 0x7f,
    kind: first & 0x0f,
    mask: isMasked ? bytes.subarray(at + head - 4, at + head) : undefined,
    head,
    length:
      lengthBytes === 8 ? Number(bytes.readBigUInt64BE(at + 2)) : lengthBytes ? bytes.readUInt16BE(at + 2) : short,
  }
}

function unmasked(payload: Buffer, mask: Buffer): Buffer {
  const plain = Buffer.from(payload)
  for (let at = 0; at < plain.length; at++) plain[at]! ^= mask[at & 3]!
  return plain
}
