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

test('quickly reads hostile code', () => {
  const methods = '  @Get()\n   @Get()\n'.repeat(50_000)
  expect(outlineOf(`${methods}  }\n   }`)?.lines).toHaveLength(100_002)
})
