import { expect, test } from 'vitest'
import { hunk } from '../../../test/support/page/sample-change.ts'
import { withoutForm } from './edits.ts'

test.each([
  ['a.py', ['-save(a)', '-send(a)', '+if a:', '+  save(a)', '+  send(b)'], ['-send(a)', '+if a:', '+  send(b)']],
  ['a.py', ['-save(a)\r', '-send(a)\r', '+save(a)', '+send(b)'], ['-send(a)\r', '+send(b)']],
  ['a.py', ['-def place(a):', '+def place(a) -> Order:'], []],
  ['a.py', ['-def place(a,', '-          **more):', '+def place(a, **more):'], []],
  ['a.py', [' def place(', '-  a, b', '+  a,', '+  b,', ' ):', '-send(a)', '+send(b)'], ['-send(a)', '+send(b)']],
  ['a.py', ['-TTL = 60 * 60  # 2h', '+TTL = 60 * 60  # 1h'], []],
  ['a.py', ['-db.execute(', '-  """SELECT 1', '+db.execute("""SELECT 1', '   LIMIT 1"""', '-)', '+)'], []],
  [
    'a.py',
    [' db.execute(', '-  """DELETE FROM a"""', '+  """DELETE FROM b"""', ' )'],
    ['-  """DELETE FROM a"""', '+  """DELETE FROM b"""'],
  ],
  [
    'a.py',
    [' @app.get("/a")', '-def place(a):', '+def place(a) -> Order:'],
    ['-def place(a):', '+def place(a) -> Order:'],
  ],
  [
    'a.ts',
    ['-const place = (a) => {', '+const place = (a): Order => {', '-save(a)', '+save(b)'],
    ['-save(a)', '+save(b)'],
  ],
  ['a.py', ['     order = models.ForeignKey(Order)', '+    order_id: int', '+    total = 1'], ['+    total = 1']],
  ['a.go', ['-\tURL string // An address', '+\tURL   string // A path', '+\tTotal int'], ['+\tTotal int']],
  ['a.go', ['-\treturn errors.New(fmt.Sprintf("no %s", id))', '+\treturn fmt.Errorf("no %s", id)'], []],
  [
    'a.go',
    ['-\t"shop/errors"', '+\tshoperrors "shop/errors"', ' )', '-\treturn errors.None', '+\treturn shoperrors.None'],
    ['-\t"shop/errors"', '+\tshoperrors "shop/errors"'],
  ],
  ['a.ts', ['-  get: id => save(id),', '-  a: 1,', '+  get: (id) => save(id),', '+  a: 2,'], ['-  a: 1,', '+  a: 2,']],
  ['a.ts', ["-  | 'a'", "-  | 'b'", "+  'a' | 'b'"], []],
  ['a.ts', ['-a ? b ?? c : d ?? e', '+a ? (b ?? c) : (d ?? e)'], []],
  ['a.ts', ['-a ? b ?? c + 1 : d', '+a ? (b ?? c) + 1 : d'], ['-a ? b ?? c + 1 : d', '+a ? (b ?? c) + 1 : d']],
  ['a.ts', ["-send('Bearer' + id)", "+send('Bearer ' + id)"], ["-send('Bearer' + id)", "+send('Bearer ' + id)"]],
  [
    'a.ts',
    ['-if (a) return', '-send()', '+if (a) return send()'],
    ['-if (a) return', '-send()', '+if (a) return send()'],
  ],
  ['a.py', ['-send(None)', '+send("None")'], ['-send(None)', '+send("None")']],
  ['a.py', [' if a:', '     save(a)', '-    send(a)', '+send(a)'], ['-    send(a)', '+send(a)']],
  ['a.py', ['-save(a,', '-     b)', '+save(', '+  a,', '+  b)'], []],
  ['a.ts', ['-  https://a.test/b', '+  https://a.test/c'], ['-  https://a.test/b', '+  https://a.test/c']],
])('ignores changes in %s that have no effect: %j', (path, lines, left) => {
  const text = lines.flatMap((line) => (line.startsWith('-') ? [] : line.slice(1))).join('\n')
  const [{ lines: found } = { lines: [] }] = withoutForm({ path, content: text, hunks: [hunk(1, 1, lines.join('\n'))] })
  expect(found.flatMap(({ t, text }) => (t === ' ' ? [] : t + text))).toEqual(left)
})
