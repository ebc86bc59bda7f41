import type { Writable } from 'node:stream'

/** The responses that a tab is streamed to. */
export class Viewers {
  /** Whether the latest picture must still be sent, by viewer. */
  readonly #behind = new Map<Writable, boolean>()
  #latest: Uint8Array | undefined

  get size(): number {
    return this.#behind.size
  }

  add(viewer: Writable): void {
    this.#behind.set(viewer, false)
    viewer.on('drain', () => {
      if (this.#latest && this.#behind.get(viewer)) this.#send(viewer, this.#latest)
    })
  }

  delete(viewer: Writable): void {
    this.#behind.delete(viewer)
  }

  tell(packet: Uint8Array): void {
    for (const viewer of this.#behind.keys()) viewer.write(packet)
  }

  /** Sends a picture. A slow viewer skips it, and later gets the latest one. */
  show(packet: Uint8Array): void {
    this.#latest = packet
    for (const viewer of this.#behind.keys()) this.#send(viewer, packet)
  }

  end(): void {
    for (const viewer of this.#behind.keys()) viewer.end()
    this.#behind.clear()
  }

  #send(viewer: Writable, packet: Uint8Array): void {
    this.#behind.set(viewer, viewer.writableNeedDrain)
    if (!viewer.writableNeedDrain) viewer.write(packet)
  }
}
