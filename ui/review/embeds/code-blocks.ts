import { perChange } from '../../core/state/per-change.ts'
import { on } from '../../kit/events.ts'
import { toast } from '../../kit/toast.ts'
import { foldLabel } from '../../text/fence.ts'
import { noteEmbedsChanged } from './embeds-version.ts'

const COPIED_MS = 1500

/** Texts of the long code blocks that the user has opened. */
const opened = perChange(() => ({ codes: new Set<string>() }))

export function isCodeOpen(code: string): boolean {
  return opened.codes.has(code)
}

const linesIn = (block: Element) => [...block.querySelectorAll('.cl')].map((line) => line.textContent ?? '')

export function startCodeBlocks(): void {
  on('click', '.mdcode [data-mdmore]', (button, event) => {
    event.preventDefault()
    const block = button.closest('.mdcode')!
    const lines = linesIn(block)
    const code = lines.join('\n')
    const isOpen = !opened.codes.delete(code)
    if (isOpen) opened.codes.add(code)
    noteEmbedsChanged()
    // Update the element directly, because this module doesn't know which view to redraw.
    block.classList.toggle('open', isOpen)
    button.ariaExpanded = String(isOpen)
    button.textContent = foldLabel(lines.length, isOpen)
  })
  on('click', '.mdcode [data-mdcopy]', (button, event) => {
    event.preventDefault()
    void copyCode(button)
  })
}

async function copyCode(button: HTMLElement): Promise<void> {
  try {
    await navigator.clipboard.writeText(linesIn(button.closest('.mdcode')!).join('\n'))
  } catch {
    toast('Couldn’t copy')
    return
  }
  const label = button.querySelector('span')!
  label.textContent = 'Copied'
  setTimeout(() => (label.textContent = 'Copy'), COPIED_MS)
}
