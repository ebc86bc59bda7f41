import { expect, test, vi } from 'vitest'
import { startHeadlessShell } from '../../../test/support/headless-shell.ts'
import { TabSession } from './tab-session.ts'

const page = (title: string) => `data:text/html,<title>${title}</title>`

test("reads a page's document out of its scripts' reach, also after it went elsewhere", async () => {
  const shell = await startHeadlessShell()
  const { ws } = await shell.open(page('one'))
  const onClosed = vi.fn()
  const session = new TabSession(ws, { onFrame() {}, onState() {}, onClosed, agentLinks: () => 0 })
  await session.start({ w: 1280, h: 800, dpr: 2 })
  const title = async () => {
    const contextId = await session.isolated()
    return (await session.call('Runtime.evaluate', { expression: 'document.title', contextId }))?.result.value
  }
  await expect.poll(title).toBe('one')
  const { document } = session
  await session.call('Page.navigate', { url: page('two') })
  await expect.poll(title).toBe('two')
  expect(session.state.url).toBe(page('two'))
  expect(session.document).not.toBe(document)
  session.close()
  expect(await session.call('Page.reload')).toBeUndefined()
  await expect.poll(() => onClosed.mock.calls).toHaveLength(1)
})
