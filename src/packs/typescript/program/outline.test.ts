/*
 * Checks which lines `outlineOf` keeps of a source text, and that it returns undefined for a text
 * without anything like a handler.
 */
import { expect, test } from 'vitest'
import { outlineOf } from './outline.ts'

test('leaves out the bodies of methods that only handle requests', () => {
  const text = `@Controller('orders')
export class Orders {
  constructor(app: App) {
    app.use('/health', check)
  }

  @UseGuards(User)
  @Get(':id')
  async show(
    @Param('id') id: string,
  ): Promise<Order> {
    if (!id) {
      throw new NotFound()
    }
    return find(id)
  }

  @Post() add() { return new Order() }

  mount(app: App) {
    app.get('/orders', list)
  }

  @Delete(':id')
  remove() {
    return \`
  }
\`
  }
}`
  const lines = text.split('\n')
  const kept = lines.map((_, index) => index + 1).filter((line) => line < 12 || line > 15)
  expect(outlineOf(text)).toEqual({ text: kept.map((line) => lines[line - 1]).join('\n'), lines: kept })
  expect(outlineOf('export const show = () => 1')).toBeUndefined()
})

test('leaves out the bodies of request handlers, unless they may pass requests on or reject them', () => {
  const text = `app.get('/orders', async (req, res) => {
  res.json(await list())
})
app.use('/shops', (request: Request, response: Response): void => {
  shops(request, response)
})
app.all('/users/*', (req, res, next) => {
  next()
})
app.get('/users', (req, res, next) => {
  list(res).catch(next)
})
app.use('/old', (req, res) => {
  res.sendStatus(404)
})
const text = \`
\``
  const lines = text.split('\n')
  // Indexes 1 and 10 are the bodies of the two `app.get` calls. The higher one is removed first,
  // so that the lower index stays valid.
  expect(outlineOf(text)?.text).toBe(lines.toSpliced(10, 1).toSpliced(1, 1).join('\n'))
})
