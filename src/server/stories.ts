import type { AiTexts } from '../ai/texts.ts'
import type { Host } from './host.ts'

/** Has the story of every listed change written: there is somebody to write them now. */
export function queueStories({ ws, queueStory }: Pick<Host, 'ws'> & Pick<AiTexts, 'queueStory'>): void {
  for (const { id } of ws.list()) queueStory(id)
}
