import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { SHOP, STACKS } from '../../test/support/example-apps.ts'
import type { LanguageReader, Pack } from './contract.ts'
import { CONCERNS, languageOf, mayHaveEffect, OPS, opsFor, PACKS, ROLES } from './registry.ts'
import { neededTexts } from './shared/needed-texts.ts'
import { PatternSearch } from './shared/pattern-search.ts'

test('lists every pack, and keeps the order of parts in each table', async () => {
  const folder = import.meta.dirname
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((file) =>
    /(?<!\.test)\.ts$/.test(file),
  )
  const modules = await Promise.all(files.map((file) => import(join(folder, file))))
  const packs = new Set(modules.flatMap((module) => Object.values(module)).filter(isPack))
  expect(PACKS.map(({ id }) => id).sort()).toEqual([...packs].map(({ id }) => id).sort())

  expect([...new Set(ROLES.map(({ layer }) => layer))]).toEqual(['test', 'entry', 'data', 'ui'])
  expect([...new Set(CONCERNS.map(({ language }) => language))]).toEqual(['typescript', 'python', 'go'])
})

const isPack = (value: unknown): value is Pack =>
  typeof value === 'object' && value !== null && 'id' in value && String(value.id).includes('/')

test.each([
  ['src/app.mjs', 'typescript'],
  ['README.md', 'typescript'],
  ['app/models.py', 'python'],
  ['cmd/server/main.go', 'go'],
])('%s is read as %s', (path, id) => {
  expect(languageOf(path).id).toBe(id)
})

/** Only the first effect on a target counts. */
function effects(id: LanguageReader['id'], line: string): string[] {
  const found = new Map<string, string>()
  for (const rule of mayHaveEffect(line) ? opsFor(id) : []) {
    const match = rule.re.exec(line)
    const target = match && rule.target(match)
    if (match && target && !found.has(target)) found.set(target, rule.verb(match))
  }
  return [...found].map(([target, verb]) => `${verb} ${target}`)
}

test.each<[LanguageReader['id'], string, ...string[]]>([
  ['typescript', "orderQueue.add('send', data)", 'ADD event:send'],
  ['typescript', 'this.orderQueue.add(data)', 'ADD event:orderQueue'],
  ['typescript', 'queue.add(async () => {'],
  ['python', 'queued.add(path)'],
  ['typescript', 'eventBus.publish(topic)', 'PUBLISH event:topic'],
  ['typescript', "redis.set('session:' + id, v)", 'SET cache:session:*'],
  ['typescript', `redis.set(\`report:doc_\${id}\`, v)`, 'SET cache:report:doc_*'],
  ['typescript', 'redis.del(keyOf(id))', 'DEL cache:redis'],
  ['typescript', 'eventBus.emit(FEATURE_ADDED, id)', 'EMIT event:FEATURE_ADDED'],
  ['typescript', 'await this.eventBus.publish(new OrderPlaced(ctx, order))', 'PUBLISH event:OrderPlaced'],
  ['python', "cache.set(f'session:{id}', v)", 'SET cache:session:*'],
  ['typescript', "client.set('x', 1)"],
  ['typescript', "fetch('/api/orders')"],
  ['typescript', "axios.get('api/orders')"],
  ['typescript', `axios.get(\`\${base}/orders\`)`, 'GET http:external'],
  ['typescript', "fetch(withBase('/api/orders'))"],
  ['typescript', 'fetch (url)', 'CALL http:external'],
  ['typescript', "await axios.post('https://api.example.com/v1', body)", 'POST http:api.example.com'],
  ['typescript', "got('https://me:secret@example.com/')", 'CALL http:example.com'],
  ['typescript', 'httpClient.get(path)', 'GET http:internal client'],
  ['typescript', 'await axios.get<User[]>(url)', 'GET http:external'],
  ['typescript', 'const client = axios.create({ baseURL })'],
  ['typescript', 'if (axios.isCancel(error)) return'],
  ['typescript', '  async fetch(id: string) {'],
  ['typescript', "description: 'The number of orders to fetch (10 by default)'"],
  ['typescript', '  fetch(@User() user: User) {'],
  ['typescript', '  public writeFile(path: string, data: Buffer): void {'],
  ['typescript', 'bucket.file(name).createWriteStream()'],
  ['typescript', 'fs.copyFileSync(source, target)', 'WRITE file:target'],
  ['typescript', "fs.writeFileSync(path.join(dir, 'a.json'), data)", 'WRITE file:filesystem'],
  ['typescript', 'await appendFile(LOG_PATH, line)', 'APPEND file:LOG_PATH'],
  ['typescript', 'fs.rmSync(dir, { recursive: true })', 'DELETE file:dir'],
  ['typescript', `rename('${'a'.repeat(50)}', b)`, `MOVE file:${'a'.repeat(40)}…`],
  ['typescript', 'const port = process.env.PORT', 'READ env:PORT'],
  ['typescript', "process.env.PORT = '80'"],
  ['python', 'session.delete(order)', 'DELETE table:order'],
  ['python', 'session.add(Order(total=10))', 'INSERT table:Order'],
  ['python', 'rows = db.execute(update(Order))', 'UPDATE table:Order'],
  ['python', 'cache.delete(key)'],
  ['python', 'Order.query.filter_by(id=1)', 'SELECT table:Order'],
  ['python', 'Order.objects.filter(pk=pk).update(status="paid")', 'UPDATE table:Order'],
  ['python', 'order = get_object_or_404(models.Order, id=id)', 'SELECT table:Order'],
  ['python', 'Order.objects.update(paid=True)', 'UPDATE table:Order'],
  ['python', 'Order.objects.update_or_create(pk=1, defaults=d)', 'UPSERT table:Order'],
  ['python', 'Order.objects.create(total=1)  # or .delete()', 'INSERT table:Order'],
  ['python', "migrations.AddField(model_name='order', name='total')", 'ALTER TABLE table:order'],
  ['python', "op.create_index('ix_orders_user', 'orders', ['user_id'])", 'ALTER TABLE table:orders'],
  ['python', "op.create_unique_constraint('uq_orders', 'orders', ['sku'])", 'ALTER TABLE table:orders'],
  ['python', "op.rename_table('orders', 'sales')", 'ALTER TABLE table:orders'],
  ['python', 'self.http.get(f"https://api.example.com/{id}")', 'GET http:api.example.com'],
  ['python', 'requests.request("GET", url)', 'CALL http:external'],
  ['python', 'client = current_http_client.get()'],
  ['python', 'send_receipt.delay(order.id)', 'ENQUEUE event:send_receipt'],
  ['python', 'app.send_task("billing.charge")', 'ENQUEUE event:billing.charge'],
  ['python', 'open(report_path, "rb")'],
  ['python', 'open(report_path, "wb")', 'WRITE file:report_path'],
  ['python', 'shutil.move(a, b)', 'MOVE file:filesystem'],
  ['python', 's3_client.upload_file(a, b)', 'PUT http:s3'],
  ['python', 'os.environ["PORT"]', 'READ env:PORT'],
  ['python', 'os.environ["PORT"] = "80"'],
  ['go', 'http.Get("https://api.example.com/v1")', 'GET http:api.example.com'],
  ['go', 'http.PostForm(url, nil)', 'POST http:external'],
  ['go', 'http.NewRequestWithContext(ctx, http.MethodPatch, u, body)', 'PATCH http:external'],
  ['go', 'http.NewRequest("GET", "http://example.com", nil)', 'GET http:example.com'],
  ['go', 'http.NewRequestWithContext(r.Context(), http.MethodPost, u, body)'],
  ['go', 'client.R().SetBody(order(1)).Put("https://example.com/x")', 'PUT http:example.com'],
  ['go', 'refund.New(params)', 'POST http:api.stripe.com'],
  ['go', 'customer.Del(id, nil)'],
  ['go', 'os.Remove("/tmp/cache.db")', 'DELETE file:/tmp/cache.db'],
  ['go', 'os.MkdirAll(dir, 0o755)', 'MKDIR file:filesystem'],
  ['go', 'os.Getenv("PORT")', 'READ env:PORT'],
  ['go', 'asynq.NewTask("email:welcome", payload)', 'ENQUEUE event:email:welcome'],
  ['go', 'client.Insert(ctx, jobs.SendEmailArgs{To: to}, nil)', 'ENQUEUE event:SendEmail'],
  ['go', 'c.ExecuteWorkflow(ctx, opts, workflows.OrderWorkflow, id)', 'START event:OrderWorkflow'],
  ['go', 'nc.Publish("orders.created", data)', 'PUBLISH event:orders.created'],
  ['go', 'w.WriteMessages(ctx, &msg)', 'PUBLISH event:msg'],
  ['go', 'eventBus.Publish(Orders, message)', 'PUBLISH event:Orders'],
  ['go', 's.eventBus.Publish(hub.Message{', 'PUBLISH event:eventBus'],
  ['go', 'bus.Publish(ctx, &cmd.SendMail{', 'PUBLISH event:bus'],
  ['go', 'bot.SendMessage(chat, text)'],
  ['go', 's.mailQueue.Send(ctx, msg)', 'SEND event:mailQueue'],
])('%s: %s', (id, line, ...found) => {
  expect(effects(id, line)).toEqual(found)
})

test('only has rules for lines that need a certain text, or else they would be tried on every line', () => {
  const sources = [
    ...OPS.map(({ re }) => re.source),
    ...CONCERNS.flatMap(({ variants }) => variants.map(({ ere }) => ere)),
  ]
  expect(sources.filter((source) => neededTexts(source).length === 0)).toEqual([])
})

test('skips no line with an effect', () => {
  for (const { language, ...writers } of STACKS) {
    const patterns = opsFor(language.id).map(({ re }) => re)
    const search = new PatternSearch(patterns)
    for (const text of language.example.write(SHOP, writers).values()) {
      const possible = new Map(search.possibleLines(text).map((line) => [line.at, line.patterns]))
      const missed = text
        .split('\n')
        .filter((line, at) =>
          patterns.some((re) => re.exec(line) && !(mayHaveEffect(line) && possible.get(at)?.includes(re))),
        )
      expect(missed).toEqual([])
    }
  }
})
