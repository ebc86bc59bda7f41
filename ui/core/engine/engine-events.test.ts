import { expect, test } from 'vitest'
import { openModules } from '../../../test/support/page/page.ts'

test('retries a failed first load and a lost connection, and never listens twice', async () => {
  const [page, core] = await openModules<typeof import('./engine-events.ts')>(['core/engine/engine-events.ts'])
  const log: string[] = []
  await page.exposeFunction('note', (text: string) => void log.push(text))
  await page.route('http://localhost/', (route) => {
    log.push('greeted')
    return route.fulfill({ body: '' })
  })
  // Each connection sends one event and closes.
  await page.route('http://localhost/api/events?*', (route) => {
    log.push('connected')
    return route.fulfill({ contentType: 'text/event-stream', body: 'event: risks\ndata: {"session":"a"}\n\n' })
  })
  await core.evaluate(({ followEngine, onConnection, onEngine }) => {
    const { note } = window as unknown as { note(text: string): void }
    let loads = 0
    onEngine('risks', ({ session: changeId }) => note(`risks of ${changeId}`))
    onConnection(note)
    void followEngine(async () => {
      note('load')
      if (loads++ === 0) throw new Error('No engine yet')
    })
  })
  await expect.poll(() => log).toContain('again')
  expect(log.slice(0, log.indexOf('again') + 1)).toEqual([
    ...['load', 'lost', 'greeted', 'load'],
    ...['connected', 'open', 'risks of a', 'lost', 'greeted'],
    ...['connected', 'again'],
  ])
})

test('disconnects a hidden page, unless it sends the notifications', async () => {
  const [page, core] = await openModules<typeof import('./engine-events.ts')>(['core/engine/engine-events.ts'])
  await page.clock.install()
  const log: string[] = []
  await page.exposeFunction('note', (text: string) => void log.push(text))
  const see = (isSeen: boolean) =>
    page.evaluate((isSeen) => {
      Object.defineProperty(document, 'hidden', { value: !isSeen, configurable: true })
      document.dispatchEvent(new Event('visibilitychange'))
    }, isSeen)
  await core.evaluate(({ followEngine, onConnection }) => {
    const { note } = window as unknown as { note(text: string): void }
    window.EventSource = class {
      onopen = () => {}
      constructor() {
        queueMicrotask(() => this.onopen())
      }
      addEventListener() {}
      close() {
        note('closed')
      }
    } as unknown as typeof EventSource
    onConnection(note)
    void followEngine(async () => {})
  })
  await expect.poll(() => log).toEqual(['open'])
  await see(false)
  await page.clock.runFor(4000)
  await see(true)
  await page.clock.runFor(60_000)
  expect(log).toEqual(['open'])
  await see(false)
  await page.clock.runFor(7000)
  await see(true)
  await expect.poll(() => log).toEqual(['open', 'closed', 'again'])

  await page.context().grantPermissions(['notifications'])
  await see(true)
  const turns = () => page.evaluate(async () => (await navigator.locks.query()).held?.length)
  await expect.poll(turns).toBe(1)
  await see(false)
  await page.clock.runFor(60_000)
  expect(log).toEqual(['open', 'closed', 'again'])
})
