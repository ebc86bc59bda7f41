import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { build } from 'esbuild'
import { expect, test } from 'vitest'
import { root } from '../../../scripts/setup.mjs'
import { startHeadlessShell } from '../../../test/support/browser/headless-shell.ts'
import { listen } from '../../../test/support/listen.ts'
import { scratchFolder, writeFiles } from '../../../test/support/scratch.ts'
import { repoFile } from '../../base/files/repo-file.ts'
import { WatchedTab } from '../view/watched-tab.ts'
import { capture, elementAt, locate, textBetween } from './annotate.ts'
import type { Sources } from './component.ts'

async function watch(url: string): Promise<WatchedTab> {
  const options = { onFrame() {}, onState() {}, onClosed() {}, onSizeLeft() {} }
  const watched = new WatchedTab((await (await startHeadlessShell()).open(url)).ws, options)
  await watched.start({ w: 800, h: 600, dpr: 2 })
  return watched
}

const NO_SOURCES: Sources = { fileOf: () => undefined, lineOf: () => '' }

const PAGE = `<!doctype html><style>* { margin: 0; padding: 0; font: 20px/20px monospace } body { height: 3000px } body > * { position: absolute }</style>
  <ul class="css-1k2 item123 list wide tall" style="top: 1000px"><li>One</li>
    <li data-auth-state="signed" data-id="7">Second <input type="password" value="hunter2" placeholder="PIN"></li></ul>
  <p style="top: 1100px">Two quick</p><p style="top: 1120px">words</p>
  <textarea style="top: 1200px; width: 300px">A draft</textarea>
  <iframe style="top: 1300px; left: 500px; border: 0" srcdoc="<button>Inside</button>"></iframe>`

test('describes the element at a point without user input, and finds it again', async () => {
  const watched = await watch(`data:text/html,${encodeURIComponent(PAGE)}`)
  const run = (expression: string) => watched.call('Runtime.evaluate', { expression })
  const tagAt = async (x: number, y: number) => {
    await run('scrollTo(0, 1000)')
    return (await elementAt(watched, x, y, NO_SOURCES))?.tag
  }
  await expect.poll(() => tagAt(510, 310)).toBe('button')

  const item = await capture(watched, { kind: 'element', x: 5, y: 30 }, NO_SOURCES)
  expect(item).toMatchObject({
    clip: { x: 0, y: 0 },
    page: {
      kind: 'element',
      viewport: { w: 800, h: 600 },
      selector: 'html > body > ul.list.wide > li:nth-of-type(2)',
      role: 'listitem',
      text: 'Second',
      html: '<li data-id="7">Second <input type="password" placeholder="PIN"></li>',
      styles: { display: 'list-item', fontSize: '20px' },
    },
  })
  const field = await capture(watched, { kind: 'element', x: 100, y: 30 }, NO_SOURCES)
  expect(field?.page).toMatchObject({ tag: 'input', role: 'textbox', text: 'PIN' })
  const inside = await capture(watched, { kind: 'element', x: 510, y: 310 }, NO_SOURCES)
  expect(inside).toMatchObject({ clip: { x: 476 }, page: { text: 'Inside', viewport: { w: 800 } } })
  expect(inside?.page.anchor.selector).toBeUndefined()
  expect(await capture(watched, { kind: 'area', x: 900, y: 0, w: 9, h: 9 }, NO_SOURCES)).toBeNull()

  const drag = { x0: 80, y0: 110, x1: 30, y1: 130 }
  const text = await textBetween(watched, drag)
  expect(text).toMatchObject({ quote: 'quick words', rects: [{ x: expect.any(Number) }, { x: 0 }] })
  expect(await textBetween(watched, { x0: 30, y0: 130, x1: 80, y1: 110 })).toEqual(text)
  expect(await textBetween(watched, { x0: 30, y0: 130, x1: 30, y1: 130 })).toMatchObject({ quote: 'words' })
  expect(await textBetween(watched, { x0: 10, y0: 210, x1: 60, y1: 210 })).toBeNull()
  const quote = await capture(watched, { kind: 'text', ...drag }, NO_SOURCES)
  expect(quote).toMatchObject({ rects: text!.rects, page: { tag: 'body', quote: 'quick words', box: { x: 0 } } })

  // A note from another page contains the id that its node had there.
  const { node } = (await elementAt(watched, 10, 210, NO_SOURCES))!
  const [from, to] = [item!.page.anchor, await locate(watched, { elsewhere: { ...item!.page.anchor, node } })]
  expect(to).toEqual({ elsewhere: { node: from.node, box: item!.page.box } })

  await run('document.querySelector("ul").outerHTML += ""; document.querySelector("iframe").remove(); scrollTo(0, 990)')
  const anchors = { item: item!.page.anchor, quote: quote!.page.anchor, inside: inside!.page.anchor }
  const { box } = quote!.page
  const at = await locate(watched, anchors)
  expect(at).toMatchObject({ item: { box: { y: 30 } }, quote: { box: { ...box, y: box.y + 10 } }, inside: null })
  expect(at.item!.node).not.toBe(anchors.item.node)
})

test('finds the component of an element, and its line even after it has moved', async () => {
  const folder = scratchFolder()
  const written = `export const Greeting = () => (
    <button>Hello</button>
  )`
  const make = async (greeting: string) => {
    const main = `import { createRoot } from 'react-dom/client'
      import { Greeting } from './greeting.tsx'
      createRoot(document.body).render(<Greeting />)`
    writeFiles(folder, { 'src/main.tsx': main, 'src/greeting.tsx': greeting })
    await build({
      entryPoints: [join(folder, 'src/main.tsx')],
      outfile: join(folder, 'app.js'),
      nodePaths: [join(root, 'node_modules')],
      bundle: true,
      sourcemap: true,
      jsx: 'automatic',
      jsxDev: true,
    })
  }
  await make(written)
  const asked: string[] = []
  const server = createServer(({ url = '/' }, response) => {
    asked.push(url)
    if (url !== '/') return void response.end(readFileSync(join(folder, url)))
    response.setHeader('content-type', 'text/html').end('<body><script src="/app.js" defer></script>')
  })
  const watched = await watch(`http://127.0.0.1:${await listen(server)}/`)
  const files = new Set(['src/main.tsx', 'src/greeting.tsx'])
  const sources: Sources = { fileOf: (path) => repoFile(path, folder, files), lineOf: () => '' }
  const buttonAt = async () => (await capture(watched, { kind: 'element', x: 20, y: 20 }, sources))?.page

  const found = { tag: 'button', component: 'Greeting', file: 'src/greeting.tsx' }
  await expect.poll(buttonAt).toMatchObject({ ...found, line: 2 })
  asked.length = 0
  expect(await elementAt(watched, 20, 20, sources)).toMatchObject(found)
  expect(asked).toEqual([])

  await make('\n'.repeat(10) + written)
  await watched.fire('Page.reload')
  await expect.poll(buttonAt).toMatchObject({ ...found, line: 12 })
})

test.each([
  [2, 2],
  [1, undefined],
  [24, undefined],
])('checks in the source whether an element is in line %d, and returns %s', async (lineNumber, line) => {
  const source = { fileName: '/src/basket.jsx', lineNumber }
  const html = `<button>Buy</button><script>
    document.querySelector('button').__reactFiber$1 = { type: function Basket() {}, _debugSource: ${JSON.stringify(source)} }
  </script>`
  const watched = await watch(`data:text/html,${encodeURIComponent(html)}`)
  const written = ['const Basket = () =>', '  <button>Buy</button>']
  const sources: Sources = { fileOf: () => 'src/basket.jsx', lineOf: (_, at) => written[at - 1] ?? '' }
  const noted = async () => (await capture(watched, { kind: 'element', x: 20, y: 20 }, sources))?.page
  await expect.poll(noted).toMatchObject({ component: 'Basket', file: 'src/basket.jsx' })
  expect((await noted())?.line).toBe(line)
})
