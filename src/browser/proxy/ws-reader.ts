const MOST = 256 * 1024

const HEAD_END = '\r\n\r\n'
const SWITCHED = 'HTTP/1.1 101'
const [CONTINUATION, TEXT, CONTROL] = [0, 1, 8]

interface Frame {
  isLast: boolean
  kind: number
  mask?: Buffer
  /** Lengths of the header and the payload, in bytes. */
  head: number
  length: number
}

/**
 * Reads the text messages in one direction of a WebSocket connection, and passes its bytes on unchanged. Large messages
 * are neither read nor buffered, since they are pictures.
 */
export class WsReader {
  readonly #onText: (text: string) => unknown
  readonly #pass: (bytes: Buffer) => void
  #afterHead: boolean
  /** Set if the upgrade was refused, so that no messages follow. */
  #isPlain = false
  /** Data since the last complete frame. It is only joined once it has `#wanted` bytes. */
  #pieces: Buffer[] = []
  #length = 0
  #wanted = 1
  /** Remaining bytes of a skipped frame. */
  #skip = 0
  /** Whether the message's remaining frames are skipped, too. */
  #dropping = false
  #parts: Buffer[] = []
  #size = 0
  /** The data that is being read, and how much of it has been passed on. */
  #bytes: Buffer | undefined
  #passed = 0
  /** Where the message begins that `onText` is called with. */
  #at = 0
  /** Inserted frames that wait for the end of a message. */
  #ours: Buffer[] = []

  /**
   * With `afterHead`, the data begins with the head of an HTTP response. Each message is passed on after `onText`,
   * unless that returns false.
   */
  constructor(onText: (text: string) => unknown, afterHead = false, pass: (bytes: Buffer) => void = () => {}) {
    this.#onText = onText
    this.#afterHead = afterHead
    this.#pass = pass
  }

  push(chunk: Buffer): void {
    if (this.#isPlain) {
      this.#pass(chunk)
      return
    }
    const skipped = Math.min(this.#skip, chunk.length)
    this.#skip -= skipped
    if (skipped > 0) this.#pass(chunk.subarray(0, skipped))
    if (skipped < chunk.length) this.#take(skipped === 0 ? chunk : chunk.subarray(skipped))
    if (this.#ours.length > 0 && this.#isBetween()) for (const frame of this.#ours.splice(0)) this.#pass(frame)
  }

  /** Inserts a complete frame before the message that `onText` is called with, or else after the current message. */
  insert(frame: Buffer): void {
    if (!this.#isBetween()) this.#ours.push(frame)
    else {
      this.#passUpTo(this.#at)
      this.#pass(frame)
    }
  }

  /** Passes on incomplete data. */
  end(): void {
    for (const piece of this.#pieces.splice(0)) this.#pass(piece)
  }

  #isBetween(): boolean {
    return !this.#afterHead && this.#skip === 0 && !this.#dropping && this.#parts.length === 0
  }

  #take(chunk: Buffer): void {
    this.#pieces.push(chunk)
    this.#length += chunk.length
    if (this.#length < this.#wanted) return
    const bytes = this.#pieces.length === 1 ? this.#pieces[0]! : Buffer.concat(this.#pieces, this.#length)
    this.#bytes = bytes
    this.#passed = 0
    const end = this.#read(bytes)
    this.#passUpTo(end)
    this.#bytes = undefined
    const rest = bytes.subarray(end)
    this.#pieces = rest.length === 0 ? [] : [rest]
    this.#length = rest.length
  }

  #passUpTo(end: number): void {
    if (this.#bytes && end > this.#passed) this.#pass(this.#bytes.subarray(this.#passed, end))
    this.#passed = end
  }

  /** Reads all complete frames, and returns where the first incomplete one begins. */
  #read(bytes: Buffer): number {
    let at = 0
    if (this.#afterHead) {
      const end = bytes.indexOf(HEAD_END)
      this.#wanted = bytes.length + 1
      if (end === -1) return 0
      this.#afterHead = false
      this.#isPlain = !bytes.toString('latin1', 0, SWITCHED.length).startsWith(SWITCHED)
      if (this.#isPlain) return bytes.length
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
        this.#at = at
        if (!this.#goesOn(frame, bytes.subarray(at + frame.head, at + whole))) {
          this.#passUpTo(at)
          this.#passed = at + whole
        }
      }
      at += whole
    }
  }

  #goesOn({ kind, isLast, mask }: Frame, payload: Buffer): boolean {
    const isText = kind === TEXT || (kind === CONTINUATION && this.#parts.length > 0)
    if (!isText) return true
    const plain = mask ? unmasked(payload, mask) : payload
    if (isLast && this.#parts.length === 0) return this.#onText(plain.toString()) !== false
    // The message can't be withheld, since its first frames have already been passed on.
    this.#parts.push(plain)
    this.#size += payload.length
    if (isLast) {
      this.#onText(Buffer.concat(this.#parts).toString())
      this.#forget()
    }
    return true
  }

  #forget(): void {
    this.#parts = []
    this.#size = 0
  }
}

/** Returns a text of less than 64 KiB as a single frame. Clients must mask their frames, here with zeros. */
export function textFrame(text: string, isMasked: boolean): Buffer {
  const payload = Buffer.from(text)
  const { length } = payload
  const short = length < 126 ? [length] : [126, length >> 8, length & 0xff]
  if (isMasked) short[0]! |= 0x80
  return Buffer.concat([Buffer.from([0x80 | TEXT, ...short]), Buffer.alloc(isMasked ? 4 : 0), payload])
}

/** Returns undefined while the frame's header is incomplete. */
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
