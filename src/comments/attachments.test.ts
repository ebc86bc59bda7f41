import { existsSync, readdirSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder, writeFiles } from '../../test/support/scratch.ts'
import { home } from '../base/state/home.ts'
import { storeImages, waitingAsset } from './attachments.ts'

const png = (w: number, h: number) => {
  const bytes = Buffer.alloc(40)
  bytes.writeUInt32BE(w, 16)
  bytes.writeUInt32BE(h, 20)
  return bytes.toString('latin1')
}
// The smallest GIF header, for 3 by 2 pixels.
const GIF = 'GIF89a\x03\x00\x02\x00\x00\x00\x00;'

test('stores images and videos under their hash, with size and caption', async () => {
  const folder = scratchFolder()
  writeFiles(folder, { 'a.png': png(4, 5), 'b.GIF': GIF, 'c.mp4': 'film', 'd.jpg': 'no picture' })
  const files = ['a.png::Before: a::b', 'b.GIF', `c.mp4::${'x'.repeat(90)}`, 'd.jpg'].map((name) => join(folder, name))
  const images = await storeImages(files)
  expect(images).toMatchObject([
    { ext: 'png', name: 'a.png', w: 4, h: 5, caption: 'Before: a::b' },
    { ext: 'gif', name: 'b.GIF', w: 3, h: 2 },
    { ext: 'mp4', name: 'c.mp4', caption: 'x'.repeat(80) },
    { ext: 'jpg', name: 'd.jpg' },
  ])
  expect(images.slice(2).map((image) => image.w)).toEqual([undefined, undefined])
  const kept = images.map(({ hash, ext }) => `${hash}.${ext}`)
  expect(kept[2]).toMatch(/^[0-9a-f]{32}\.mp4$/)
  expect(readdirSync(home('assets')).sort()).toEqual(kept.sort())
})

test('rejects too many files, large files and other file types', async () => {
  const folder = scratchFolder()
  writeFiles(folder, { 'a.png': '', 'b.txt': '' })
  truncateSync(join(folder, 'a.png'), 21 * 2 ** 20 + 1)
  await expect(storeImages(Array(9).fill('a.png'))).rejects.toThrow('at most 8 images or videos at a time')
  await expect(storeImages([join(folder, 'a.png')])).rejects.toThrow('a.png is 21MB; limit 20MB')
  await expect(storeImages([join(folder, 'b.txt')])).rejects.toThrow(
    "b.txt isn't a png, jpg, webp, gif, mp4, webm or mov",
  )
})

test("stores attachments in the worktree if the state folder can't be written", async () => {
  const [folder, worktree] = [scratchFolder(), scratchFolder()]
  writeFiles(folder, { 'a.mov': 'film', state: '' })
  const before = process.env.QUILLMAP_HOME
  process.env.QUILLMAP_HOME = join(folder, 'state')
  try {
    await expect(storeImages([join(folder, 'a.mov')])).rejects.toThrow()
    const [image] = await storeImages([join(folder, 'a.mov')], worktree)
    expect(existsSync(waitingAsset(worktree, `${image?.hash}.mov`))).toBe(true)
  } finally {
    process.env.QUILLMAP_HOME = before
  }
})
