import axe, { type AxeResults } from 'axe-core'
import type { Page } from 'playwright-core'

/** Returns the faults of the page in both themes that axe-core calls serious or critical, with their elements. */
export async function accessibilityFaults(page: Page): Promise<string[]> {
  const faults: string[] = []
  for (const colorScheme of ['light', 'dark'] as const) {
    // Without motion, no text is faint because it's still appearing.
    await page.emulateMedia({ colorScheme, reducedMotion: 'reduce' })
    await page.evaluate(axe.source)
    const { violations } = await page.evaluate<AxeResults>('axe.run()')
    for (const { id, impact, nodes } of violations) {
      if (impact !== 'serious' && impact !== 'critical') continue
      faults.push(...nodes.map(({ target }) => `${id} (${colorScheme}): ${target}`))
    }
  }
  return faults
}
