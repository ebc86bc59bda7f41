import { expect, test } from 'vitest'
import { withData } from './page.ts'

test('embeds data and script unchanged, without ending their elements early', () => {
  const markup = '<script id="quillmap-data"></script><p></p><script type="module" src="app.js"></script>'
  const script = `const a = "$&</SCRIPT><!--"\n//# sourceMappingURL=app.js.map\nrun()`
  expect(withData(markup, script, { diff: "$' </script>" })).toBe(
    '<script id="quillmap-data">window.__QUILLMAP__ = {"diff":"$\' \\u003c/script>"};</script><p></p>' +
      '<script type="module">const a = "$&<\\/SCRIPT>\\x3C!--"\n\nrun()</script>',
  )
})
