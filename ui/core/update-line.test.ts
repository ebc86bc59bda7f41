import { expect, test } from 'vitest'
import type { UpdateState } from '../../common/records/updates.ts'
import { updateStatusLine } from './update-line.ts'

test.each<[Partial<UpdateState>, string]>([
  [{ phase: 'disabled' }, 'Off: this build can’t update itself.'],
  [{ phase: 'downloading', progress: 0.456 }, 'Downloading 1.4.2 · 46%'],
  [{ phase: 'downloading' }, 'Downloading 1.4.2 · 0%'],
  [{ phase: 'ready' }, '1.4.2 is ready. Restart to update.'],
  [{ phase: 'error' }, 'The last check failed.'],
  [{ phase: 'idle' }, 'Checks every 30 minutes.'],
])('describes %j as "%s"', (state, line) => {
  expect(updateStatusLine({ current: '1.4.1', channel: 'stable', version: '1.4.2', phase: 'idle', ...state })).toBe(
    line,
  )
})
