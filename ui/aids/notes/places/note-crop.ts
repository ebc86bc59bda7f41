import type { CaptureResult } from '../../../../common/records/browser.ts'
import type { PageBox } from '../../../../common/records/page-notes.ts'
import { onCanvas } from '../../../kit/picture.ts'

const MAX_WIDTH = 1600

/** Returns the screenshot of a note's place as a PNG data URL, with the place marked. */
export async function outlineCrop({ crop, clip, page, rects }: CaptureResult): Promise<string> {
  const plain = `data:image/png;base64,${crop}`
  try {
    const context = await onCanvas(plain, MAX_WIDTH)
    const scale = context.canvas.width / clip.w
    const inPicture = ({ x, y, w, h }: PageBox) =>
      [(x - clip.x) * scale, (y - clip.y) * scale, w * scale, h * scale] as const
    if (page.kind === 'text') {
      context.fillStyle = 'rgba(102,102,232,.24)'
      for (const rect of rects) context.fillRect(...inPicture(rect))
    } else {
      context.strokeStyle = '#6666E8'
      context.lineWidth = 2 * scale
      context.strokeRect(...inPicture(page.box))
    }
    return context.canvas.toDataURL('image/png')
  } catch {
    return plain
  }
}
