import type { Atlas } from '../../../common/records/atlas.ts'
import { headCommit } from '../../git/history/head.ts'
import { settledStamp } from '../../git/history/refs-stamp.ts'

export interface AtlasesOptions {
  scan(repo: string): Promise<Atlas>
  /** Hears of every new atlas, and how long it took in milliseconds. */
  onScanned(repo: string, ms: number): void
}

/** One atlas for each repository, made once for each commit at its HEAD. */
export class Atlases {
  /** The latest of each repository. */
  readonly latest = new Map<string, Atlas>()
  readonly #options: AtlasesOptions
  /** By repository, its HEAD, and how git's own files stood then. */
  readonly #heads = new Map<string, { head: string; stamp: string }>()
  /** By repository, the scan under way, and the commit it is for. */
  readonly #scans = new Map<string, { head: string; result: Promise<Atlas> }>()

  constructor(options: AtlasesOptions) {
    this.#options = options
  }

  /** The atlas at HEAD; whoever asks while it is being made gets the same one. */
  async at(repo: string): Promise<Atlas> {
    const head = await this.#headOf(repo)
    const known = this.latest.get(repo)
    if (known?.head === head) return known
    const running = this.#scans.get(repo)
    if (running?.head === head) return running.result
    const scan = { head, result: this.#options.scan(repo) }
    this.#scans.set(repo, scan)
    const started = Date.now()
    try {
      const atlas = await scan.result
      // Dropped meanwhile, it may have been made from what no longer holds.
      if (this.#scans.get(repo) === scan) {
        this.latest.set(repo, atlas)
        this.#options.onScanned(repo, Date.now() - started)
      }
      return atlas
    } finally {
      if (this.#scans.get(repo) === scan) this.#scans.delete(repo)
    }
  }

  /** Whether a scan of the repository is under way. */
  isScanning(repo: string): boolean {
    return this.#scans.has(repo)
  }

  async #headOf(repo: string): Promise<string> {
    const stamp = settledStamp(repo)
    const known = this.#heads.get(repo)
    if (known && known.stamp === stamp) return known.head
    const head = await headCommit(repo)
    if (head && stamp) this.#heads.set(repo, { head, stamp })
    return head || 'none'
  }

  drop(repo: string): void {
    this.#heads.delete(repo)
    this.latest.delete(repo)
    this.#scans.delete(repo)
  }
}
