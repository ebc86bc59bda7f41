import { createServer } from 'node:http'
import { expect, test, vi } from 'vitest'
import { startHeadlessShell, type TestShell } from '../../../test/support/browser/headless-shell.ts'
import { listen } from '../../../test/support/listen.ts'
import { Connection } from './connection.ts'
import { takeInput } from './input.ts'
import { WatchedTab } from './watched-tab.ts'

const page = (title: string) => `data:text/html,<title>${title}</title>`

async function watch(shell: TestShell, url: string) {
  const [onClosed, onSizeLeft] = [vi.fn(), vi.fn()]
  const options = { onFrame() {}, onState() {}, onClosed, onSizeLeft }
  const { ws } = await shell.open(url)
  const watched = new WatchedTab(ws, options)
  await watched.start({ w: 800, h: 600, dpr: 2 })
  await expect.poll(() => watched.state).toMatchObject({ url, loading: false })
  const evaluate = async (expression: string) => {
    const contextId = await watched.isolated()
    return (await watched.call('Runtime.evaluate', { expression, contextId }))?.result.value
  }
  return { ws, watched, onClosed, onSizeLeft, evaluate }
}

/** Serves a page. `visitors` are the user agents that have requested it. */
async function serve(html: string) {
  const visitors: string[] = []
  const server = createServer((request, response) => {
    if (request.url === '/') visitors.push(request.headers['user-agent']!)
    response.setHeader('content-type', 'text/html').end(html)
  })
  return { url: `http://127.0.0.1:${await listen(server)}/`, visitors }
}

test("reads a page's document isolated from its scripts, even after going to another page and back", async () => {
  const { watched, onClosed, evaluate } = await watch(await startHeadlessShell(), page('one'))
  const title = () => evaluate('document.title')
  await expect.poll(title).toBe('one')
  const { document } = watched
  const go = async (to: string) => {
    // The browser only goes back to pages that had user input.
    await takeInput(watched, { type: 'mouse', x: 10, y: 10 })
    await watched.call('Page.navigate', { url: to })
  }
  await go(page('two'))
  await expect.poll(title).toBe('two')
  expect(watched.state).toMatchObject({ url: page('two') })
  expect(watched.document).not.toBe(document)
  await expect.poll(() => watched.state).toMatchObject({ back: true, forward: false })
  await takeInput(watched, { type: 'nav', to: 'back' })
  await expect.poll(() => watched.state).toMatchObject({ url: page('one'), back: false, forward: true })
  watched.close()
  await expect.poll(() => onClosed.mock.calls).toHaveLength(1)
  expect(await watched.call('Page.reload')).toBeUndefined()
})

test('resizes a page only while the user controls it or selects a device, and reloads it for a new device', async () => {
  const { url, visitors } = await serve('<meta name="viewport" content="width=device-width"><title>Shop</title>')
  const { watched, onSizeLeft, evaluate } = await watch(await startHeadlessShell(), url)
  const size = () => evaluate('[innerWidth, innerHeight, devicePixelRatio, navigator.maxTouchPoints].join()')
  const own = await size()
  const room = { type: 'size', w: 640, h: 480, dpr: 2 }
  await takeInput(watched, room)
  expect(await size()).toBe(own)
  await takeInput(watched, { ...room, control: true })
  await expect.poll(size).toBe('640,480,2,0')
  expect(onSizeLeft).not.toHaveBeenCalled()
  await takeInput(watched, room)
  await expect.poll(size).toBe(own)
  expect(onSizeLeft).toHaveBeenCalledOnce()

  const phone = { type: 'size', w: 393, h: 852, dpr: 3, device: 'iphone' }
  await Promise.all([takeInput(watched, phone), takeInput(watched, phone)])
  await expect.poll(size).toBe('393,852,3,5')
  await takeInput(watched, room)
  await expect.poll(size).toBe(own)
  expect(visitors).toEqual([
    expect.stringContaining('HeadlessChrome/'),
    expect.stringContaining('iPhone'),
    expect.stringMatching(/^(?!.*Headless).* Chrome\//),
  ])
})

test('reports why there is no page, and keeps its address', async () => {
  const server = createServer((_, response) => response.end('Shop'))
  const url = `http://127.0.0.1:${await listen(server)}/?a#b`
  const { watched } = await watch(await startHeadlessShell(), url)
  server.close()
  server.closeAllConnections()
  await takeInput(watched, { type: 'nav', to: 'reload' })
  await expect.poll(() => watched.state).toMatchObject({ url, trouble: 'unreachable', loading: false })
  await watched.call('Page.navigate', { url: page('alive') })
  await expect.poll(() => watched.state).toMatchObject({ url: page('alive'), trouble: undefined, back: true })
  void watched.call('Page.crash')
  await expect.poll(() => watched.state).toMatchObject({ url: page('alive'), trouble: 'crashed' })
  await takeInput(watched, { type: 'nav', to: 'reload' })
  await expect.poll(() => watched.state).toMatchObject({ url: page('alive'), trouble: undefined })
})

test("shows a page's dialogs, which the user or an agent answers", async () => {
  const shell = await startHeadlessShell()
  const { url } = await serve('<title>Shop</title>')
  const { ws, watched, evaluate, onClosed } = await watch(shell, url)
  const agent = new Connection(ws, { onEvent() {}, onClosed() {} })
  await agent.opened()
  await agent.call('Page.enable')
  const ask = async () => {
    const answer = evaluate("prompt('Why?', 'Because')")
    const question = { kind: 'prompt', text: 'Why?', typed: 'Because' }
    await expect.poll(() => watched.state.question).toEqual(question)
    return async () => [await answer, watched.state.question]
  }
  const first = await ask()
  await takeInput(watched, { type: 'mouse', x: 10, y: 10 })
  await takeInput(watched, { type: 'answer', accept: true, text: 'It is old' })
  expect(await first()).toEqual(['It is old', undefined])

  await ask()
  await agent.call('Page.handleJavaScriptDialog', { accept: false })
  await expect.poll(() => watched.state.question).toBeUndefined()

  await ask()
  const { document } = watched
  await takeInput(watched, { type: 'nav', to: 'reload' })
  await expect.poll(() => watched.document).not.toBe(document)

  // No one could answer the dialog any more.
  agent.close()
  await watched.resize({ w: 800, h: 600, dpr: 2, control: true })
  await ask()
  watched.close()
  await expect.poll(() => onClosed.mock.calls).toHaveLength(1)
  const next = await watch(shell, url)
  expect(await next.evaluate('1')).toBe(1)
})

test.each([
  ['stays on', false],
  ['leaves', true],
])('%s a page with unsaved texts if the user says so', async (_, accept) => {
  const { url } = await serve('<title>Shop</title><input style="position: fixed; inset: 0">')
  const { watched, evaluate } = await watch(await startHeadlessShell(), url)
  await expect.poll(() => evaluate('performance.getEntriesByType("paint").length > 0')).toBe(true)
  // Browsers only ask if the user has used the page.
  await takeInput(watched, { type: 'mouse', x: 10, y: 10 })
  await expect.poll(() => evaluate('navigator.userActivation.hasBeenActive')).toBe(true)
  await evaluate('onbeforeunload = (event) => event.preventDefault()')
  void takeInput(watched, { type: 'nav', to: `${url}?next` })
  await expect.poll(() => watched.state.question).toEqual({ kind: 'beforeunload', text: '' })
  await takeInput(watched, { type: 'answer', accept })
  await expect.poll(() => watched.state).toMatchObject({ url: accept ? `${url}?next` : url, loading: false })
})

test('shows the open list of a field, and picks an option from it', async () => {
  const field = (id: string) =>
    `<select id="${id}" style="position:fixed;inset:0;width:100%;height:50px"><option>One<optgroup label="More"><option>Two<option disabled>Three`
  const frame = `<iframe style="position:fixed;inset:100px 0 0 20px;border:5px solid" srcdoc='${field('b')}'></iframe>`
  const { url } = await serve(
    `${field('a')}</select>${frame}<script>onchange = () => (document.title += a.value)</script>`,
  )
  const { watched, evaluate } = await watch(await startHeadlessShell(), url)
  // A page can only be clicked once it has been painted.
  await expect.poll(() => evaluate('performance.getEntriesByType("paint").length > 0')).toBe(true)
  const open = async (x: number, y: number, list: object) => {
    await takeInput(watched, { type: 'mouse', x, y })
    await expect.poll(() => watched.state.question).toMatchObject(list)
  }
  const options = [{ label: 'One' }, { label: 'Two', group: 'More' }, { label: 'Three', group: 'More', disabled: true }]
  await open(10, 10, { kind: 'list', options, at: 0, box: { x: 0, y: 0, h: 50 } })
  await takeInput(watched, { type: 'pick', at: 1 })
  await expect.poll(() => evaluate('document.title + a.matches(":open")')).toBe('Twofalse')
  expect(watched.state.question).toBeUndefined()

  await open(30, 110, { at: 0, box: { x: 25, y: 105, h: 50 } })
  await takeInput(watched, { type: 'pick', at: -1 })
  await expect.poll(() => watched.state.question).toBeUndefined()
  await expect.poll(() => evaluate('frames[0].b.matches(":open")')).toBe(false)
  await evaluate('a.focus()')
  for (const ev of ['down', 'up'])
    await takeInput(watched, { type: 'key', ev, key: ' ', code: 'Space', keyCode: 32, text: ' ' })
  await expect.poll(() => watched.state.question).toMatchObject({ at: 1 })
})

test('copies the selected text of the page or of its focused field, but no password', async () => {
  const html =
    '<p>Some text<input value="in a field"><input type="email" value="a@b"><input type="password" value="pw">'
  const { watched, evaluate } = await watch(await startHeadlessShell(), `data:text/html,${html}`)
  const copy = async (select: string) => {
    await evaluate(select)
    return takeInput(watched, { type: 'copy' })
  }
  expect(await copy('0')).toBe('')
  expect(await copy('getSelection().selectAllChildren(document.querySelector("p"))')).toBe('Some text')
  expect(
    await copy('document.querySelector("input").setSelectionRange(3, 4), document.querySelector("input").focus()'),
  ).toBe('a')
  expect(await copy('document.querySelector("[type=email]").select()')).toBe('a@b')
  expect(await copy('document.querySelector("[type=password]").select()')).toBe('')
})
