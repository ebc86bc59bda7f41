import { engineUrl } from '../../../common/engine-api.ts'
import type { ViewDevice } from '../../../common/records/browser.ts'
import { browserState } from '../../core/engine/browser-info.ts'
import { openChange } from '../../core/engine/page-api.ts'
import { postJson } from '../../core/engine/requests.ts'
import { closeLayer, toggleLayer } from '../../core/layers/layers.ts'
import { redraw } from '../../core/state/redraw.ts'
import { on } from '../../kit/events.ts'
import { copyText, toast } from '../../kit/toast.ts'
import { openAgentTab } from '../../review/talk/agent-tab.ts'
import { addRequest, agentBox } from '../../review/talk/sending/drafts.ts'
import { goTo, setControl, toggleAnnotating } from './control.ts'
import { refreshBrowser } from './refresh.ts'
import { addressOf } from './stream/input.ts'
import { hasPicture, screenEl } from './stream/screen.ts'
import { keepDevice, liveState, shownUrl } from './stream/tabs.ts'
import { devicesMenu, editAddress, moreMenu, stopEditing } from './toolbar.ts'
import { selectTab, sendSize } from './watching.ts'

const ASK_TO_TEST = 'Test this change in the quillmap-browser and show me screenshots of what you check. '

/** By the button's `data-bv`. */
const ACTIONS: Record<string, () => unknown> = {
  back: () => visit('back'),
  forward: () => visit('forward'),
  reload: () => goTo('reload'),
  stop: () => goTo('stop'),
  install: () => ask('install'),
  start() {
    browserState.info = undefined
    redraw('browser')
    void ask('start')
  },
  ask() {
    addRequest(agentBox(), ASK_TO_TEST)
    openAgentTab()
  },
  open: () => window.open(shownUrl(), '_blank', 'noopener'),
  copyUrl: () => copyText(shownUrl(), 'Copied the URL', 'Couldn’t copy'),
  copyShot,
  close: () => liveState.activeTab && closeTab(liveState.activeTab),
}

export function startActions(): void {
  on('click', '#browserView [data-bv]', ({ dataset }) => {
    closeLayer(moreMenu)
    void ACTIONS[dataset.bv!]!()
  })
  on('click', '#bvControl', () => setControl(!liveState.inControl))
  on('click', '#bvAnnotate', toggleAnnotating)

  on('click', '[data-bv-tab]', ({ dataset }) => {
    selectTab(dataset.bvTab!)
    redraw('toolbar')
    redraw('browser')
  })
  on('error', '#bvTabs img', (image) => image.remove())
  on('click', '#bvNew', () => void openTab())
  on('click', '[data-bv-close]', ({ dataset }) => void closeTab(dataset.bvClose!))
  on('click', '[data-bv-move]', ({ dataset }) => void moveTab(dataset.bvMove!))

  on('click', '#bvMoreBtn', () => toggleLayer(moreMenu))
  on('click', '#bvDeviceBtn', () => toggleLayer(devicesMenu))
  on('click', '[data-bv-device]', ({ dataset }) => {
    keepDevice(dataset.bvDevice as ViewDevice | '')
    closeLayer(devicesMenu)
    redraw('browser')
    sendSize(0)
  })

  on('click', '#bvAddress', editAddress)
  on('blur', '#bvInput', stopEditing)
  on('keydown', '#bvInput', (input, event) => {
    const { key } = event as KeyboardEvent
    if (key !== 'Enter' && key !== 'Escape') return
    event.preventDefault()
    event.stopPropagation()
    const address = key === 'Enter' ? addressOf((input as HTMLInputElement).value) : undefined
    input.blur()
    if (address) visit(address)
  })
}

/** Also takes control, because a user who navigates wants to use the page. */
function visit(to: string): void {
  if (!liveState.inControl) setControl(true)
  goTo(to)
}

/** Installs or starts the browser. */
async function ask(path: 'install' | 'start'): Promise<void> {
  const { error } = await postJson(engineUrl(`POST /api/browser/${path}`))
  if (error) toast(error)
  await refreshBrowser()
}

async function openTab(): Promise<void> {
  const { id, error } = await postJson(engineUrl('POST /api/browser/new', openChange()), {}, 'Couldn’t open a tab')
  if (!id) {
    toast(error!)
    return
  }
  await refreshBrowser(id)
  editAddress()
}

async function closeTab(tab: string): Promise<void> {
  const { error } = await postJson(
    engineUrl('POST /api/browser/close', openChange()),
    { tab },
    'Couldn’t close that tab',
  )
  if (error) {
    toast(error)
    return
  }
  if (tab === liveState.activeTab) selectTab(null)
  await refreshBrowser()
}

async function moveTab(tab: string): Promise<void> {
  closeLayer(moreMenu)
  const { error } = await postJson(engineUrl('POST /api/browser/move', openChange()), { tab }, 'Couldn’t move that tab')
  if (error) {
    toast(error)
    return
  }
  await refreshBrowser(tab)
}

async function copyShot(): Promise<void> {
  if (!hasPicture()) {
    toast('Nothing to copy yet')
    return
  }
  try {
    const picture = new Promise<Blob>((resolve, reject) =>
      screenEl().toBlob((blob) => (blob ? resolve(blob) : reject(new Error('No picture')))),
    )
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': picture })])
    toast('Copied a screenshot')
  } catch {
    toast('Couldn’t copy')
  }
}
