import { expect, test } from 'vitest'
import { languageOf } from '../../packs/registry.ts'
import { callsOn } from './call-arguments.ts'
import { changedSymbols } from './changed-symbols.ts'
import { reachesEdit } from './reached-edits.ts'

/** Whether a call reaches the code that replaces `EDIT` in a file. */
function reaches(path: string, text: string, edit: string, call: string): boolean {
  const [before, content] = [text.replaceAll('EDIT', ''), text.replaceAll('EDIT', edit)]
  const [old, now] = [before, content].map((each) => each.split('\n')) as [string[], string[]]
  const lines = [
    ...old.map((text, at) => ({ t: '-' as const, text, oldNo: at + 1 })),
    ...now.map((text, at) => ({ t: '+' as const, text, newNo: at + 1 })),
  ]
  const symbols = changedSymbols({ path, content, hunks: [{ header: '', oldStart: 1, newStart: 1, lines }] }, before)
  const name = /\w+(?=\()/.exec(call)![0]
  const { id } = languageOf(path)
  const { affected } = symbols.get(name)!
  return !affected || callsOn([call], 1, name, id).some((each) => !each || reachesEdit(affected, name, each, id))
}

const SCRIPT = `export function pay(total: number, note?: string, kind = 'card') {
  EDIT
  send(total, note, kind)
}`
const PYTHON = `class Shop:
    def pay(self, total, note=None, *, kind="card"):
        text = copy.deepcopy(note)
        EDIT
        self.send(total, text, kind)
`
const GO = `package shop

func Pay(total int, kind string) error {
	if isTest {
		one()
	} EDIT else {
		two()
	}
	return nil
}`
const HELPERS = `class Shop {
  pay(total: number, note?: string) {
    this.send(total, this.clean(note))
  }
  refund(total: number, note?: string) {
    this.pay(-total, note)
  }
  private clean(note: unknown, level = 0): unknown {
    EDIT
    if (Array.isArray(note)) {
      return note.map((each) => this.clean(each, level + 1))
    }
    return note
  }
}
export default new Shop()`

const FIELDS = `export class Shop {
  limit = 1EDIT
  pay(note?: string) {
    if (note) {
      one(1EDIT)
    }
    send(this.limit)
  }
}`

const IMPORTS = `import { send } from './cardEDIT'
export function pay(note?: string) {
  if (note) {
    one(aEDIT)
  }
  send()
}`

test.each<[path: string, edit: string, text: string, others: string[], reaching: string[]]>([
  [
    'a.ts',
    'if (note) { log(1) }',
    SCRIPT,
    ['pay(5)', "pay(5, '')", 'pay(5, undefined)'],
    ['pay(5, "a")', 'pay(5, note)'],
  ],
  [
    'a.ts',
    "if (kind === 'cash') { open() }",
    SCRIPT,
    ['pay(5)', "pay(5, a, 'bill')"],
    ["pay(5, a, 'cash')", "pay(...all, 'bill', 'bill')"],
  ],
  ['a.ts', "if (typeof note === 'string' && total) { a() }", SCRIPT, ['pay(5)'], ["pay(5, '')"]],
  ['a.ts', 'if (open() && note) { a() }', SCRIPT, [], ['pay(5)']],
  ['a.ts', 'if (note === kind) { a() }', SCRIPT, ["pay(5, 'b', 'c')"], ["pay(5, 'b', 'b')", "pay(5, 'card')"]],
  ['a.ts', 'if (!note) { a() }', SCRIPT, ["pay(5, 'a')"], ['pay(5)']],
  ['a.ts', 'if (note) { a() }\n  note = kind', SCRIPT, [], ['pay(5)']],
  ['a.ts', 'if (note) { a() } else { b() }', SCRIPT, [], ['pay(5)', "pay(5, 'a')"]],
  ['a.ts', 'open()', SCRIPT.replace('EDIT', 'if (!note) { return }\n  EDIT'), ['pay(5)'], ["pay(5, 'a')"]],
  ['a.py', 'if isinstance(text, dict):\n            text = text["a"]', PYTHON, [], ['shop.pay(5)']],
  ['a.py', 'if isinstance(text, dict):\n            one(text)', PYTHON, ['shop.pay(5)'], ['shop.pay(5, note)']],
  [
    'a.py',
    'if note is not None:\n            a()',
    PYTHON,
    ['shop.pay(5, None)'],
    ['shop.pay(5, note="a")', 'shop.pay(**all)'],
  ],
  ['a.py', 'if kind == "cash":\n            a()', PYTHON, ['shop.pay(5, kind="bill")'], ['shop.pay(5, kind="cash")']],
  ['a.py', 'if note:\n            a()', PYTHON.replace('    def', '    @with_note\n    def'), [], ['shop.pay(5)']],
  ['a.go', 'else if kind == "cash" {\n\t\tthree()\n\t}', GO, ['Pay(5, "card")'], ['Pay(5, "cash")', 'Pay(5, kind)']],
  [
    'a.go',
    'else if kind == "cash" {\n\t\tthree()\n\t}',
    GO.replace('total int', 'ctx context.Context, total int'),
    ['Pay(ctx, 5, "card")'],
    ['Pay(ctx, "card", "cash")'],
  ],
  ['a.ts', 's', IMPORTS, [], ['pay()']],
  [
    'a.go',
    'case "cash", "bill":\n\t\tone()',
    'package shop\n\nfunc Pay(kind string) {\n\tswitch kind {\n\tcase "card":\n\t\ttwo()\n\tEDIT\n\t}\n}',
    ['Pay("card")', 'Pay("")'],
    ['Pay("bill")', 'Pay(kind)'],
  ],
  ['a.ts', "if (['cash', 'bill'].includes(kind)) { a() }", SCRIPT, ['pay(5)'], ["pay(5, a, 'bill')"]],
  ['a.py', 'if kind in ("cash", "bill"):\n            a()', PYTHON, ['shop.pay(5)'], ['shop.pay(5, kind="bill")']],
  ['a.ts', 'open()', SCRIPT.replace('EDIT', 'if (!note) return\n  EDIT'), ['pay(5)'], ["pay(5, 'a')"]],
  [
    'a.ts',
    "case 'cash': one()",
    SCRIPT.replace('EDIT', "switch (kind) {\n    case 'bill':\n    EDIT\n    default: two()\n  }"),
    ['pay(5)'],
    ["pay(5, a, 'bill')", "pay(5, a, 'cash')"],
  ],
  // Functions that call an edited one
  ['a.ts', 'if (note instanceof Error) { return 1 }', HELPERS, ['pay(5)', 'refund(5)'], ['pay(5, a)', 'refund(5, a)']],
  ['a.ts', 'if (level > 3) { return 1 }', HELPERS, [], ['pay(5)']],
  // The method also reads an edited field.
  ['a.ts', '0', FIELDS, [], ['pay()']],
])('in %s, only some calls reach %j', (path, edit, text, others, reaching) => {
  const found = [...others, ...reaching].filter((call) => reaches(path, text, edit, call))
  expect(found).toEqual(reaching)
})
