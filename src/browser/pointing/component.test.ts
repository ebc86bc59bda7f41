import { expect, test } from 'vitest'
import { appFrames } from './component.ts'

test.each([
  [
    `Error: react-stack-top-frame
      at exports.jsxDEV (http://localhost:5173/node_modules/.vite/deps/react_jsx-dev-runtime.js?v=1:247:20)
      at Checkout (http://localhost:5173/src/checkout.tsx?t=1:31:7)
      at Object.react_stack_bottom_frame (http://localhost:5173/src/react.js:1:1)
      at http://localhost:5173/src/main.tsx:1:1`,
    [{ url: 'http://localhost:5173/src/checkout.tsx?t=1', line: 31, column: 7 }],
  ],
  ['Checkout@http://[::1]:80/a.js:3:4', [{ url: 'http://[::1]:80/a.js', line: 3, column: 4 }]],
  [
    `at a (http://localhost/_next/static/chunks/main-app.js:1:2)
     at b (http://localhost/_next/static/chunks/app/page.js:3:4)`,
    [{ url: 'http://localhost/_next/static/chunks/app/page.js', line: 3, column: 4 }],
  ],
  ['at a (<anonymous>)\nat ftp://a:1:2\nhttp://a:1:2 b', []],
  [undefined, []],
])("finds the app's stack frames in %s", (stack, frames) => {
  expect(appFrames(stack)).toEqual(frames)
})
