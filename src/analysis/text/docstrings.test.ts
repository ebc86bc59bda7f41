import { expect, test } from 'vitest'
import { hunk } from '../../../test/support/page/sample-change.ts'
import { withoutDocstrings } from './docstrings.ts'

test('leaves documentation out of a diff, but no other strings', () => {
  const diff = ` def place(db):
-    """Places an order.
-
-    order.save() stores it.
-    """
+    'Places an order.'
     db.execute(
-        """
-        DELETE FROM carts
-        """
+        "DELETE FROM orders"
     )
     text = """
+        DELETE FROM items
     """`
  const text = diff.replace(/^-.*\n/gm, '').replace(/^./gm, '')
  const [found] = withoutDocstrings('shop/orders.py', text, [hunk(1, 1, diff)])
  expect(found?.lines.flatMap(({ t, text }) => (t === ' ' ? [] : `${t}${text.trim()}`))).toEqual([
    '-"""',
    '-DELETE FROM carts',
    '-"""',
    '+"DELETE FROM orders"',
    '+DELETE FROM items',
  ])
})
