import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ChangesReply } from '../common/records/work.ts'
import { startEngine } from './support/engine.ts'
import { openPage } from './support/page/page.ts'
import { runGit, scratchRepo } from './support/scratch.ts'

test('expands hidden lines, and shows what is new in a file since it was viewed', async () => {
  const lines = Array.from({ length: 300 }, (_, at) => `const value${at + 1} = ${at + 1}`)
  lines[9] = '/* A comment'
  lines[99] = 'that ends here */'
  const repo = scratchRepo({ 'src/values.ts': `${lines.join('\n')}\n`, 'src/other.ts': 'export {}\n' })
  runGit(repo, 'checkout', '-q', '-b', 'feature/values')
  const save = (line: number, text: string) => {
    lines[line - 1] = text
    writeFileSync(join(repo, 'src/values.ts'), `${lines.join('\n')}\n`)
  }
  save(60, 'still the comment')
  writeFileSync(join(repo, 'src/other.ts'), 'export const other = 1\n')
  const page = await openPage((await startEngine({ repos: [repo] })).url)
  const diff = page.getByRole('group', { name: 'Diff of values.ts' })
  const row = (line: number) => diff.locator(`[data-ck="l:${line}"]`)

  await page.locator('#pane .stop', { hasText: 'values.ts' }).click()
  // The comment begins in hidden lines, so it is only highlighted once the whole file has loaded.
  await diff.locator('.ln.a .tk-c', { hasText: 'still the comment' }).waitFor()
  await diff.getByRole('button', { name: '↓ Next 20' }).last().click()
  await row(83).waitFor()
  expect(await row(84).count()).toBe(0)

  // With the keyboard, `k` moves up to the bar, and Enter continues from the lines that replace it.
  await diff.focus()
  for (let step = 0; step < 4; step++) await page.keyboard.press('k')
  for (const line of [37, 17, 1]) {
    await page.keyboard.press('Enter')
    await row(line).waitFor()
  }
  expect(await diff.locator('.hh').count()).toBe(0)
  await page.keyboard.press('j')
  expect(await diff.locator('.cur').getAttribute('data-ck')).toBe('l:2')

  // A new analysis doesn't change the diff while the user reads it.
  save(70, 'edited again')
  const whole = page.getByRole('tab', { name: 'Whole change', selected: true })
  await whole.waitFor()
  expect(await diff.locator('.ln.a').count()).toBe(2)
  expect(await row(1).count()).toBe(1)

  // When the user returns to the file, the diff shows what is new.
  await page.getByRole('button', { name: 'Step back' }).click()
  await page.locator('#pane .stop', { hasText: 'values.ts' }).click()
  await whole.waitFor({ state: 'hidden' })
  await expect
    .poll(() => diff.locator('.a, .d').allTextContents())
    .toEqual([expect.stringContaining('const value70 = 70'), expect.stringContaining('edited again')])
})

test('keeps the scroll position while lines above are edited', async () => {
  const lines = Array.from({ length: 200 }, (_, at) => `Sentence ${at + 1} of the document.`)
  const repo = scratchRepo({ 'README.md': '' })
  runGit(repo, 'checkout', '-q', '-b', 'feature/readme')
  const save = () => writeFileSync(join(repo, 'README.md'), `${lines.join('\n')}\n`)
  save()
  const page = await openPage((await startEngine({ repos: [repo] })).url)
  await page.locator('#pane .stop', { hasText: 'README.md' }).click()
  const read = page.locator('#pane .ln', { hasText: 'Sentence 100 ' })
  await read.evaluate((el) => el.scrollIntoView({ block: 'center' }))
  const top = async () => (await read.boundingBox())!.y
  const before = await top()
  lines.splice(10, 0, 'Three', 'new', 'lines')
  save()
  await page.getByRole('tab', { name: 'Since you viewed' }).waitFor()
  expect(Math.abs((await top()) - before)).toBeLessThan(1)
})

test('merges the marks of two open pages', async () => {
  const repo = scratchRepo({ 'a.ts': 'export {}\n', 'b.ts': 'export {}\n' })
  for (const name of ['a', 'b']) writeFileSync(join(repo, `${name}.ts`), `export const ${name} = 1\n`)
  const { url, call } = await startEngine({ repos: [repo] })
  const [one, other] = [await openPage(url), await openPage(url)]
  const show = async (count: string) => {
    for (const page of [one, other]) await page.locator('#viewedCount').getByText(count, { exact: true }).waitFor()
  }
  await show('0 of 2 viewed')
  // Both pages receive events as soon as they show the new file.
  writeFileSync(join(repo, 'c.ts'), 'export {}\n')
  await show('0 of 3 viewed')
  await one.locator('#ftree').getByText('a.ts').click()
  await show('1 of 3 viewed')
  await other.locator('#ftree').getByText('b.ts').click()
  await show('2 of 3 viewed')
  const [, { viewed }] = (await call('/api/sessions')) as [number, ChangesReply]
  expect(Object.values(viewed).map(Object.keys)).toContainEqual(['a.ts', 'b.ts'])
})
