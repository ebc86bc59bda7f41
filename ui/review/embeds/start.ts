import { startCodeBlocks } from './code-blocks.ts'
import { startLightbox } from './lightbox.ts'
import { startMedia } from './media.ts'
import { startRefCard } from './ref-card.ts'
import { startRemote } from './remote.ts'
import { startShots } from './shots.ts'

export function startEmbeds(): void {
  startRefCard()
  startCodeBlocks()
  startMedia()
  startShots()
  startRemote()
  startLightbox()
}
