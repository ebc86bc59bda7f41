/** Returns a module of a shop, which calls its neighbor. Some modules also write to tables or handle requests. */
export function moduleText(n: number): string {
  const parts = [
    `import { find${n - 1}, type Order${n - 1} } from './file-${n - 1}'`,
    ...(n % 20 === 0 ? ["import express from 'express'", `\nconst router = express.Router()`] : []),
    `
export interface Order${n} {
  id: string
  previous?: Order${n - 1}
  lines: { price: number; quantity: number }[]
}

const RATE${n} = 0.19

// Lines without a price are gifts.
export function total${n}(order: Order${n}): number {
  let total = 0
  for (const line of order.lines) {
    if (line.quantity < 1) continue
    total += line.price * line.quantity
  }
  return total * (1 + RATE${n})
}

export async function find${n}(id: string): Promise<Order${n}> {
  const previous = await find${n - 1}(id)
  return { id, previous, lines: [] }
}`,
    ...(n % 10 === 0
      ? [
          `
export async function close${n}(db: Pool, id: string) {
  await db.query('UPDATE orders_${n % 100} SET status = $1 WHERE id = $2', ['closed', id])
  console.log('closed', id)
}`,
        ]
      : []),
    ...(n % 20 === 0
      ? [
          `
router.get('/orders-${n}/:id', async (request, response) => {
  response.json(await find${n}(request.params.id))
})`,
        ]
      : []),
  ]
  return `${parts.join('\n')}\n`
}
