import { expect, test } from 'vitest'
import type { LanguageId } from '../../../common/records/profile.ts'
import { haveSameEffect } from './same-effect.ts'

const isSame = (language: LanguageId, before: string, after: string) =>
  haveSameEffect(before, after, language, (old, name) => old === 'listOrders' && name === 'findOrders')

test.each<[LanguageId, before: string, after: string]>([
  ['typescript', 'pay(a: string) { let b: A; b = a as B }', 'pay(a?: C<D>): E { let b: () => A | B; b = a! }'],
  [
    'typescript',
    'const pay = async ({ a }) => run(a)',
    'const pay: Pay = async ({ a }: { a: A }): Promise<B> => run<A>(a)',
  ],
  ['typescript', 'pay() { return useRef<A>() }', 'pay() { return useRef<A | undefined>(undefined) }'],
  ['typescript', 'pay() {\n  log.info(a)\n  run()\n}', 'pay() {\n  // Runs it\n  run();\n}'],
  ['typescript', 'pay() {\n  if (a) {\n    console.log(1)\n  }\n  run()\n}', 'pay() {\n  run()\n}'],
  ['typescript', 'pay() { const a = get(); run({ b: a }) }', 'pay() { const b = get(); run({ b }) }'],
  ['typescript', 'pay() { return all.map((a) => a.id) }', 'pay() { return all.map(order => order.id) }'],
  ['typescript', 'pay() { return db.listOrders({ all: true }) }', 'pay() { return db.findOrders({ all: true, }) }'],
  [
    'python',
    'def pay(a):\n    """Pays."""\n    if a:\n        run(a)',
    'def pay(a):\n    if (a):  # Now\n        run(a)',
  ],
  [
    'python',
    'def pay(a):\n    b = a\n    log.info("x")\n    run(b)\n    return None',
    'def pay(a):\n    c: A = a\n    run(c)',
  ],
  ['python', 'def pay(a):\n    run(a)', 'def pay(a):\n    from shop import run\n\n    run(a)'],
  [
    'go',
    'func pay() {\n\tsend(a)\n}',
    'func pay() {\n\tif err := send(a); err != nil {\n\t\tslog.Error("x", err)\n\t}\n}',
  ],
  ['go', 'func pay(a interface{}) {\n\tb := a\n\trun(b)\n}', 'func pay(a any) {\n\tc := a\n\trun(c)\n}'],
  ['python', 'def pay(a, b=1):\n    run(a)', 'def pay(a: A, b: dict[str, B] = 1) -> C:\n    run(a)'],
  ['python', '@task(queue=A)\ndef pay(a):\n    run(a)', '@task(queue=A)\ndef pay(a: A):\n    run(a)'],
  ['go', 'for i := 0; i < len(a); i++ {\n}', 'for i := range len(a) {\n}'],
  ['python', 'def pay(a: Optional[List[A]] = None):\n    run(a)', 'def pay(a: list[A] | None = None):\n    run(a)'],
  [
    'typescript',
    'async pay() { return await run(a) }',
    'async pay() {\n  const b: B = await run(a)\n  log.info(b)\n  return b\n}',
  ],
  ['typescript', 'pay() { const url = get(); run(url, { a }) }', 'pay() {\n  run(get(), { a })\n}'],
  ['typescript', 'pay() { return { a: get() } }', 'pay() {\n  const a = get()\n  return { a }\n}'],
  [
    'typescript',
    'pay() { if (a) { return 1 } else if (b) { run() } else { end() } }',
    'pay() { if (a) { return 1 } if (b) { run() } else { end() } }',
  ],
  ['typescript', 'pay() { if (a) { return 1 } else { run() } }', 'pay() { if (a) { return 1 }\n run() }'],
  ['go', 'func pay() error {\n\treturn send(a)\n}', 'func pay() error {\n\terr := send(a)\n\treturn err\n}'],
  [
    'python',
    'def pay(a):\n    if a:\n        return 1\n    elif b:\n        return 2\n    else:\n        run()',
    'def pay(a):\n    if a:\n        return 1\n    if b:\n        return 2\n    run()',
  ],
  ['python', 'def pay(a):\n    return run(a)', 'def pay(a):\n    b = run(a)\n    return b'],
  [
    'python',
    'def pay(self):\n    try:\n        super(A, self).pay()\n    except (B):\n        end()',
    'def pay(self):\n    try:\n        super().pay()\n    except B:\n        end()',
  ],
  [
    'typescript',
    'pay() { return (a: B) => run(a) }',
    'pay() {\n  interface B { c: D }\n  return (a: E<B>) => run(a)\n}',
  ],
  [
    'typescript',
    'pay() { return a && a.b && a.b.c === 1 && (!d || !d.e) }',
    'pay() {\n  return (\n    a?.b?.c === 1 && (!d?.e)\n  )\n}',
  ],
  [
    'go',
    'func (s *Shop) Pay(db *sql.DB) sql.Result {\n\treturn s.run(db)\n}',
    'func (s *Shop) Pay(ctx context.Context, db *own.DB) own.Result {\n\treturn s.run(ctx, db)\n}',
  ],
  [
    'python',
    'def pay(a):\n    b = dict()\n    return sorted(a, key=lambda c: c\n        in b)',
    'def pay(a):\n    b = {}\n    return sorted(a, key=lambda c: (\n        c in b\n    ))',
  ],
  ['go', 'func pay(a Shop, b C) {\n\ta.run(b)\n}', 'func pay(a a.Shop, b C) {\n\ta.run(b)\n}'],
  [
    'python',
    'def pay(self, a: A):\n    try:\n        run(a)\n    except B:\n        return',
    'def pay(self, a: list[B]):\n    try:\n        run(a)\n    except B as error:\n        log.warning(f"{error}")\n        return None',
  ],
  ['typescript', 'pay() { try { run() } catch (e) { end() } }', 'pay() { try { run() } catch {\n  end()\n} }'],
  [
    'typescript',
    'pay() { if (a) return; if (b) run()\n else send(); end() }',
    'pay() { if (a) { return; }\n if (b) { run(); } else { send() }\n end() }',
  ],
  [
    'python',
    'def pay(a):\n    if isinstance(a, (B, C)) and a in b.keys():\n        raise D(tuple()) from None',
    'def pay(a):\n    if isinstance(a, B | C) and a in b:\n        raise D(())',
  ],
  [
    'go',
    'func pay() error {\n\tvar a = get()\n\tfor b, _ := range a {\n\t\trun(b)\n\t}\n\treturn fmt.Errorf("x")\n}',
    'func pay() error {\n\ta := get()\n\tfor b := range a {\n\t\trun(b)\n\t}\n\treturn errors.New("x")\n}',
  ],
  [
    'go',
    'func pay() error {\n\terr = send(func() {\n\t\trun()\n\t})\n\tif err != nil {\n\t\treturn b\n\t}\n}',
    'func pay() error {\n\tif err := send(func() {\n\t\trun()\n\t}); err != nil {\n\t\treturn b\n\t}\n}',
  ],
  ['go', 'func pay() {\n\tfor b, c := range a {\n\t\td[b] = c\n\t}\n}', 'func pay() {\n\tmaps.Copy(d, a)\n}'],
])('finds the same effect in %s: %j, %j', (language, before, after) => {
  expect(isSame(language, before, after)).toBe(true)
})

test.each<[LanguageId, before: string, after: string]>([
  ['typescript', 'pay() { const { a } = get(); run(a) }', 'pay() { const { b } = get(); run(b) }'],
  ['typescript', 'pay() { const a = 1, b = 2; run(a) }', 'pay() { const a = 1, b = 2; run(b) }'],
  ['typescript', 'pay() { return { a: b } }', 'pay() { return { a: c } }'],
  ['typescript', 'pay(@Body() a: A) { run(a) }', 'pay(@Body() a: B) { run(a) }'],
  ['typescript', 'pay() { return a ? b : c }', 'pay() { return a ? b : d }'],
  ['typescript', 'pay() { db.log.create(a) }', 'pay() {}'],
  ['typescript', 'pay() {\n  if (a)\n    console.log(a)\n  run()\n}', 'pay() {\n  if (a)\n  run()\n}'],
  ['typescript', 'pay() {\n  if (await run()) {\n    console.log(1)\n  }\n}', 'pay() {\n}'],
  [
    'python',
    'def pay(a):\n    if a:\n        run(a)\n        end()',
    'def pay(a):\n    if a:\n        run(a)\n    end()',
  ],
  ['python', 'def pay(a: A):\n    run(a)', 'def pay(a: B):\n    run(a)'],
  ['python', '@app.get("/")\ndef pay(a):\n    run(a)', '@app.get("/")\ndef pay(a: A):\n    run(a)'],
  ['python', 'def pay(a=1):\n    return (a,)', 'def pay(a=1):\n    return a'],
  ['python', 'def pay(a):\n    return f"{a}"', 'def pay(a):\n    return "{a}"'],
  ['python', 'def pay(a):\n    run(b=a)', 'def pay(a):\n    run(c=a)'],
  ['go', 'func pay() {\n\tif a {\n\t\tlog.Fatal(a)\n\t}\n}', 'func pay() {\n}'],
  ['go', 'func pay() {\n\tdb.Orders(a)\n}', 'func pay() {\n\tdb.Items(a)\n}'],
  ['typescript', 'pay() {\n  if (a) return\n  run()\n}', 'pay() {\n  if (a) return run()\n}'],
  ['typescript', 'pay() { return ![1].includes(a) }', 'pay() { return [1].includes(a) }'],
  ['typescript', 'pay() { return a < b ? c : d > (e) }', 'pay() { return a < b ? f : d > (e) }'],
  ['typescript', 'pay() { return a ? b(c) : d => e(d) }', 'pay() { return a ? b(c) : f => e(d) }'],
  ['typescript', 'pay() { run("a  b") }', 'pay() { run("a b") }'],
  ['typescript', 'pay() { return <A>Save as draft</A> }', 'pay() { return <A>Save as order</A> }'],
  ['typescript', 'pay() { return <A>https://a.eu {b}</A> }', 'pay() { return <A>https://c.eu {b}</A> }'],
  ['typescript', 'pay() { run(a); return all.map((a) => a.id) }', 'pay() { run(b); return all.map((b) => b.id) }'],
  ['typescript', 'pay() {\n  log.info(queue.pop())\n  run()\n}', 'pay() {\n  run()\n}'],
  [
    'python',
    'def pay():\n    try:\n        run()\n    except A:\n        end()\n    else:\n        send()',
    'def pay():\n    try:\n        run()\n    except A:\n        end()\n    finally:\n        send()',
  ],
  ['python', 'def pay(a):\n    run((a,))', 'def pay(a):\n    run((a))'],
  ['python', 'def pay():\n    from a import run\n    run()', 'def pay():\n    from b import run\n    run()'],
  ['python', 'def pay(a):\n    a = a or 1\n    run(a)', 'def pay(b):\n    b = b or 1\n    run(b)'],
  ['python', 'def pay():\n    global a\n    a = 1', 'def pay():\n    global b\n    b = 1'],
  ['python', '@app.get("/")\ndef pay(a):\n    run(a)', '@app.get("/")\ndef pay(a: int):\n    run(a)'],
  ['go', 'func pay() {\n\tif send(a) {\n\t\tslog.Info("x")\n\t}\n}', 'func pay() {\n}'],
  ['go', 'func pay() {\n\trun(`\\n`)\n}', 'func pay() {\n\trun("\\n")\n}'],
  ['go', 'func pay() {\n\tlog.WithError(err).Fatal("x")\n}', 'func pay() {\n}'],
  ['go', 'for i := 0; i < len(a); i++ {\n\ta = cut(a, i)\n}', 'for i := range len(a) {\n\ta = cut(a, i)\n}'],
  ['typescript', 'pay() { const b = get(); all.map((a) => run(b)) }', 'pay() { all.map((a) => run(get())) }'],
  ['typescript', 'pay() { const b = get(); run(end(), b) }', 'pay() { run(end(), get()) }'],
  ['typescript', 'pay() { const b = c + d; run(b * 2) }', 'pay() { run(c + d * 2) }'],
  ['typescript', 'pay() { const b = take(); return a && b }', 'pay() { return a && take() }'],
  [
    'typescript',
    'pay() {\n  const b = take()\n  try {\n    run(b)\n  } catch {}\n}',
    'pay() {\n  try {\n    run(take())\n  } catch {}\n}',
  ],
  ['typescript', 'pay() { const run = a.run; run(b) }', 'pay() { a.run(b) }'],
  [
    'go',
    'func pay() {\n\tb := take()\n\tif a {\n\t\trun(b)\n\t}\n}',
    'func pay() {\n\tif a {\n\t\trun(take())\n\t}\n}',
  ],
  ['python', 'def pay(a):\n    b = take()\n    return b if a else 1', 'def pay(a):\n    return take() if a else 1'],
  ['python', 'def pay(a):\n    b = a,\n    run(b)', 'def pay(a):\n    b = a\n    run(b)'],
  ['typescript', 'pay() { if (a) { run() } else { end() } }', 'pay() { if (a) { run() } end() }'],
  ['typescript', 'pay() { return b === a && a.c }', 'pay() { return b === a?.c }'],
  ['go', 'func pay() {\n\trun(context.Background(), a)\n}', 'func pay() {\n\trun(ctx, a)\n}'],
  [
    'typescript',
    'pay() { if (a) { run() } else if (b) { return } else { end() } }',
    'pay() { if (a) { run() } else if (b) { return } end() }',
  ],
  [
    'python',
    'def pay(a):\n    if a:\n        run()\n    elif b:\n        run()',
    'def pay(a):\n    if a:\n        run()\n    if b:\n        run()',
  ],
  ['typescript', 'pay() { if (a) { return; }\n run() }', 'pay() { if (a) return run() }'],
  ['typescript', 'pay() { if (a) { if (b) run() } else end() }', 'pay() { if (a) if (b) run(); else end() }'],
  ['go', 'func pay() {\n\tb, err = run()\n\treturn err\n}', 'func pay() {\n\tb, err := run()\n\treturn err\n}'],
  [
    'python',
    'def pay():\n    try:\n        run()\n    except A as b:\n        end(b)',
    'def pay():\n    try:\n        run()\n    except A:\n        end(b)',
  ],
  ['python', 'def __init__(self, a: A):\n    run(a)', 'def __init__(self, a: B):\n    run(a)'],
])('finds another effect in %s: %j, %j', (language, before, after) => {
  expect(isSame(language, before, after)).toBe(false)
})
