import { expect, test } from 'vitest'
import { linesForOthers } from './method-branches.ts'

test.each([
  ['GET', 'if request.method == "POST":\n    save()\nelse:\n    show()\nlog()', 'else: show() log()'],
  ['POST', 'if request.method == "POST":\n    save()\nelse:\n    show()\nlog()', 'save() else: log()'],
  ['POST', 'if request.method == "POST" and ok:\n    save()\nelse:\n    show()', 'save() else: show()'],
  ['DELETE', "if (req.method === 'GET' || isTest) {\n  show()\n}", 'show() }'],
  ['DELETE', 'if r.Method == "DELETE" {\n\treturn remove(\n\t\tid,\n\t)\n}\nsave()', 'return remove( id, )'],
  ['POST', 'if r.Method == "DELETE" {\n\treturn remove(id)\n}\nsave()', '} save()'],
  ['ALL', "if (req.method === 'GET') {\n  show()\n}", 'show() }'],
  ['GET', 'switch r.Method {\ncase http.MethodGet:\n\tshow()\ncase http.MethodPost:\n\tsave()\n}', 'show() }'],
])('finds the code that runs for %s: %j', (root, code, expected) => {
  const lines = code.split('\n')
  const others = linesForOthers(lines, 1, lines.length + 1, root)
  const left = lines.filter((text, at) => !others.has(at + 1) && !/\b(?:if|switch|case)\b/.test(text))
  expect(left.map((text) => text.trim()).join(' ')).toBe(expected)
})
