/** Which change each open page shows. */
export class Screens {
  /** By page, the latest last; under "" what a page showed that was closed since. */
  readonly #shown = new Map<string, string>()

  /** The changes being looked at. */
  get changes(): ReadonlySet<string> {
    return new Set(this.#shown.values())
  }

  /** The last change that was opened. */
  get latest(): string | null {
    return [...this.#shown.values()].at(-1) ?? null
  }

  /** Notes what a page shows, and tells whether no other one showed it. */
  show(id: string, page = ''): boolean {
    const isKnown = this.changes.has(id)
    this.#shown.delete('')
    this.#shown.delete(page)
    this.#shown.set(page, id)
    return !isKnown
  }

  /** Hears that a page was closed. The last change that anybody looked at stays the one being looked at. */
  leave(page: string): void {
    const id = this.#shown.get(page)
    this.#shown.delete(page)
    if (id !== undefined && this.#shown.size === 0) this.#shown.set('', id)
  }
}
