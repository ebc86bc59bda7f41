/** Tells the makers which parts people use. No service is configured, so nothing is kept and nothing leaves the machine. */
export class UsageEvents {
  /** Queues an event; false when it was not taken. */
  capture(_event: string, _properties: Record<string, string | number> = {}): boolean {
    return false
  }

  /** Sends what waits. */
  async flush(): Promise<void> {}
}
