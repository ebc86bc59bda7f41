import { expect, test, vi } from 'vitest'
import { isOthersPort } from '../base/programs/owners.ts'
import { BROWSER_PORT, createPorts } from './ports.ts'

vi.mock('../base/programs/owners.ts', () => ({ isOthersPort: vi.fn() }))

test("uses other ports if another user's browser has the default ones, and keeps them", async () => {
  const taken = new Set<number>()
  vi.mocked(isOthersPort).mockImplementation(async (port) => taken.has(port))
  const ports = createPorts()
  expect(await ports.findOwn()).toBe(false)
  expect(ports).toMatchObject({ port: BROWSER_PORT, browserPort: BROWSER_PORT + 1 })
  taken.add(BROWSER_PORT + 1).add(BROWSER_PORT + 2)
  expect(await ports.findOwn()).toBe(true)
  expect(ports).toMatchObject({ port: BROWSER_PORT + 4, browserPort: BROWSER_PORT + 5 })
  taken.clear()
  const next = createPorts()
  expect(await next.findOwn()).toBe(false)
  expect(next.port).toBe(BROWSER_PORT + 4)
})
