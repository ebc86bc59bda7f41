import { createHash, randomBytes } from 'node:crypto'
import { createReadStream, existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { home } from '../../../src/base/state/home.ts'
import { storeImages } from '../../../src/comments/attachments.ts'
import type { BenchInput } from '../input/input.ts'
import type { Row } from '../input/row.ts'

export const recording: Row = {
  name: 'attaching a recording of 300 MB',
  against: 'hashing it',
  async measure(input) {
    const [image] = await storeImages([recordingOf(input)])
    rmSync(home('assets', `${image?.hash}.mp4`))
  },
  async unavoidable(input) {
    await pipeline(createReadStream(recordingOf(input), { highWaterMark: 2 ** 20 }), createHash('sha256'))
  },
}

function recordingOf({ folder }: BenchInput): string {
  const file = join(folder, 'recording.mp4')
  if (!existsSync(file)) writeFileSync(file, randomBytes(300 * 2 ** 20))
  return file
}
