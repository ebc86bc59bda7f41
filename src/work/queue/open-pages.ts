/** Tracks which change each open page shows. */
export class OpenPages {
  /** Change ids by page id, the latest last. When the last page is closed, its change stays under "". */
  readonly #shown = new Map<string, string>()

  get changes(): ReadonlySet<string> {
    return new Set(this.#shown.values())
  }

  get latest(): string | null {
    return [...this.#shown.values()].at(-1) ?? null
  }

  /** Returns whether the change wasn't visible before. */
  show(id: string, page = ''): boolean {
    const isKnown = this.changes.has(id)
    this.#shown.delete('')
    this.#shown.delete(page)
    this.#shown.set(page, id)
    return !isKnown
  }

  /** Call this when a page was closed. */
  leave(page: string): void {
    const id = this.#shown.get(page)
    this.#shown.delete(page)
    if (id !== undefined && this.#shown.size === 0) this.#shown.set('', id)
  }
}
