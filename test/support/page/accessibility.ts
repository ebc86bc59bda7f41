import axe, { type AxeResults, type Result } from 'axe-core'
import type { Page } from 'playwright-core'

/** Returns the faults of the page in both themes, with their elements. */
export async function accessibilityFaults(page: Page): Promise<string[]> {
  const faults: string[] = []
  for (const colorScheme of ['light', 'dark'] as const) {
    // Without motion, no text is faint because it's still appearing.
    await page.emulateMedia({ colorScheme, reducedMotion: 'reduce' })
    await page.evaluate(axe.source)
    const { violations } = await page.evaluate<AxeResults>('axe.run()')
    for (const { id, nodes } of violations.filter(isFault)) {
      faults.push(...nodes.map(({ target }) => `${id} (${colorScheme}): ${target}`))
    }
  }
  return faults
}

/** Ignores what axe-core calls minor or moderate, except for skipped levels of headings. */
const isFault = ({ id, impact }: Result) => impact === 'serious' || impact === 'critical' || id === 'heading-order'
