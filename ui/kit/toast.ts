import { byId } from './markup/elements.ts'

export interface ToastAction {
  label: string
  run: () => void
}

let hiding: ReturnType<typeof setTimeout> | undefined

/** Shows a message for a few seconds. A new one replaces the previous one. */
export function toast(text: string, action?: ToastAction): void {
  const el = byId('toast')
  el.replaceChildren(text)
  if (action) {
    const button = document.createElement('button')
    button.className = 'tact'
    button.textContent = action.label
    // Keep the focus where it is, since the button disappears on click.
    button.onmousedown = (event) => event.preventDefault()
    button.onclick = () => {
      el.hidden = true
      action.run()
    }
    el.append(' · ', button)
  }
  const frame = toastFrame()?.getBoundingClientRect()
  el.style.left = `${frame ? frame.left + frame.width / 2 : innerWidth / 2}px`
  el.style.bottom = `${innerHeight - (frame?.bottom ?? innerHeight) + 24}px`
  el.hidden = false
  clearTimeout(hiding)
  hiding = setTimeout(() => (el.hidden = true), action ? 6000 : 4000)
}

/** Returns the area in which the toast is centered: the topmost one that is visible. */
function toastFrame(): Element | undefined {
  const wide = document.body.classList.contains('wide')
  const frames = ['#lbStage', '.sheet', ...(wide ? ['aside'] : []), '#atlasView', '.mapwrap:not([hidden])']
  return frames
    .flatMap((match) => [...document.querySelectorAll(match)])
    .find((el) => el.getBoundingClientRect().width > 0)
}

/** Copies a text to the clipboard and confirms it with a toast. Shows `failed` if the browser refuses. */
export async function copyText(text: string, copied: string, failed = "Couldn't copy"): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text)
  } catch {
    toast(failed)
    return false
  }
  toast(copied)
  return true
}
