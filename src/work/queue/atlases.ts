import type { Atlas } from '../../../common/records/atlas.ts'
import { headCommit } from '../../git/history/head.ts'
import { settledStamp } from '../../git/history/refs-stamp.ts'

export interface AtlasesOptions {
  scan(repo: string): Promise<Atlas>
  /** Called after each scan, with its duration in milliseconds. */
  onScanned(repo: string, ms: number): void
}

/** Caches the atlas of each repository for its current commit. */
export class Atlases {
  readonly latest = new Map<string, Atlas>()
  readonly #options: AtlasesOptions
  /** HEAD of each repository, with the state of the git folder at that time. */
  readonly #heads = new Map<string, { head: string; stamp: string }>()
  /** Scans in progress, by repository. */
  readonly #scans = new Map<string, { head: string; result: Promise<Atlas> }>()

  constructor(options: AtlasesOptions) {
    this.#options = options
  }

  /** Returns the atlas at HEAD. Concurrent callers share one scan. */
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
      // Don't keep a scan that was dropped in the meantime: it may have used an old configuration.
      if (this.#scans.get(repo) === scan) {
        this.latest.set(repo, atlas)
        this.#options.onScanned(repo, Date.now() - started)
      }
      return atlas
    } finally {
      if (this.#scans.get(repo) === scan) this.#scans.delete(repo)
    }
  }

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
