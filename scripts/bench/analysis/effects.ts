import type { LanguageReader } from '../../../src/packs/contract.ts'
import { mayHaveEffect, opsFor } from '../../../src/packs/registry.ts'
import type { Row } from '../input/row.ts'

const LINES = 1_000_000

const CODE: Record<LanguageReader['id'], string> = {
  typescript: `import { prisma } from '../db.js'
import type { Order, OrderLine } from './types.js'

export interface Summary {
  id: string
  lines: OrderLine[]
  total: number
}

const RATE = 0.19

// Lines without a price are gifts.
export function summarize(order: Order): Summary {
  const lines = order.lines.filter((line) => line.price !== undefined)
  let total = 0
  for (const line of lines) {
    if (line.quantity < 1) continue
    total += line.price * line.quantity
  }
  return {
    id: order.id,
    lines,
    total: total * (1 + RATE),
  }
}

export async function close(id: string) {
  const order = await prisma.order.update({
    where: { id },
    data: { status: 'closed' },
  })
  return summarize(order)
}
`,
  python: `from decimal import Decimal

from .models import Order

RATE = Decimal("0.19")


class Summary:
    """What a customer sees of an order."""

    currency = "EUR"

    def __init__(self, order):
        self.order = order
        self.total = Decimal(0)

    def add(self, line):
        if line.price is None:
            return
        self.total += line.price * line.quantity

    @property
    def gross(self):
        return self.total * (1 + RATE)


def close(order_id):
    order = Order.objects.get(pk=order_id)
    order.status = "closed"
    order.save()
    return order
`,
  go: `package orders

import (
	"context"
	"fmt"
)

type Summary struct {
	ID    string
	Lines []Line
	Total int64
}

// Lines without a price are gifts.
func Summarize(order Order) Summary {
	summary := Summary{ID: order.ID}
	for _, line := range order.Lines {
		if line.Price == nil {
			continue
		}
		summary.Total += *line.Price * line.Quantity
	}
	return summary
}

func (s *Service) Close(ctx context.Context, id string) error {
	_, err := s.db.ExecContext(ctx, "UPDATE orders SET status = 'closed' WHERE id = $1", id)
	if err != nil {
		return fmt.Errorf("close order: %w", err)
	}
	return nil
}
`,
}

export const effects: Row = {
  name: 'effects in a million lines of TypeScript, Python and Go',
  measure: async () => search(mayHaveEffect),
  against: 'with every rule on every line',
  unavoidable: async () => search(() => true),
}

function search(worthTrying: (line: string) => boolean): void {
  const code = Object.entries(CODE).map(([id, text]) => ({
    rules: opsFor(id as LanguageReader['id']),
    lines: text.split('\n'),
  }))
  for (let read = 0; read < LINES; )
    for (const { rules, lines } of code) {
      read += lines.length
      for (const line of lines) if (worthTrying(line)) for (const { re } of rules) re.exec(line)
    }
}
