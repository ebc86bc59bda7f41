import { engineUrl } from '../../../common/engine-api.ts'
import type { BaseOption, WorkItem } from '../../../common/records/work.ts'
import { currentChange } from '../../core/change/changes.ts'
import { openChange } from '../../core/engine/page-api.ts'
import { getJson, postJson } from '../../core/engine/requests.ts'
import { closeLayer, isOpen, openLayer, placeBelow } from '../../core/layers/layers.ts'
import { menuLayer } from '../../core/layers/menu-layer.ts'
import { pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byIdOrNew } from '../../kit/markup/elements.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { menuGroupHtml } from '../../kit/pieces/sections.ts'
import { plural } from '../../kit/pieces/text.ts'
import { toast } from '../../kit/toast.ts'
import { applyChanges } from '../open/bookkeeping.ts'

const WIDTH = 322
/** Time for the engine to compare the change with its new base. */
const RELOAD_MS = 1500

interface BaseOptions {
  options: BaseOption[]
  /** Whether the user has selected the current base. */
  picked: boolean
}

/** The possible bases of the open change, once the engine has returned them. */
let known: BaseOptions | undefined

const menu = menuLayer('baseMenu', 'baseBtn', drawBaseMenu, { about: () => pageState.openId })

export function startBaseMenu(): void {
  on('click', '#baseBtn', () => void (isOpen(menu) ? closeLayer(menu) : openMenu()))
  on('click', '#baseMenu [data-base]', ({ dataset }) => {
    closeLayer(menu)
    void pickBase(dataset.base!, dataset.label!)
  })
}

async function openMenu(): Promise<void> {
  const { openId } = pageState
  known = undefined
  openLayer(menu)
  menu.el()?.querySelector('button')?.focus({ preventScroll: true })
  const reply = await getJson(engineUrl('GET /api/base-options', openChange())).catch((error: Error) => {
    toast(error.message)
    return undefined
  })
  // The user may have closed the menu or opened another change in the meantime.
  if (!isOpen(menu) || openId !== pageState.openId) return
  known = reply
  if (reply?.options) drawBaseMenu()
  else closeLayer(menu)
}

/**
 * Must be called after each drawing of the header. The menu isn't part of it, since the header's styles would apply to
 * its buttons.
 */
export function drawBaseMenu(): void {
  const change = currentChange()
  const anchor = document.getElementById('baseBtn')
  if (!isOpen(menu) || !change || !anchor) {
    menu.el()?.remove()
    return
  }
  const el = byIdOrNew('baseMenu', { className: 'menu', role: 'menu' })
  draw(el, menuView(change))
  placeBelow(el, anchor, { width: WIDTH, align: 'left', gap: 6 })
}

function menuView({ target, basePicked }: WorkItem): Html {
  const { options, picked } = known ?? { options: [], picked: basePicked }
  return menuGroupHtml('Compare with', [
    entryView({ ref: '', label: 'Automatic' }, picked ? 'Let Quillo work it out' : `Now ${target}`, !picked),
    !known && html`<hr><p>Looking for branches…</p>`,
    options.length > 0 && html`<hr>`,
    options.map((option) =>
      entryView(option, `${plural(option.ahead, 'commit')} ahead`, picked && option.label === target),
    ),
  ])
}

function entryView({ ref, label }: Pick<BaseOption, 'ref' | 'label'>, note: string, isOn: boolean): Html {
  return html`<button role="menuitemradio" aria-checked="${String(isOn)}" data-base="${ref}" data-label="${label}"><span class="cut">${label}</span>${isOn && icons.check}<small>${note}</small></button>`
}

/** Compares the open change with another branch. With an empty ref, the engine selects the base. */
async function pickBase(ref: string, label: string): Promise<void> {
  const { error } = await postJson(
    engineUrl('POST /api/base', openChange()),
    { ref: ref || null },
    'Couldn’t change the base',
  )
  if (error) {
    toast(error)
    return
  }
  toast(ref ? `Comparing with ${label}` : 'Quillo picks the base again')
  setTimeout(() => void applyChanges(), RELOAD_MS)
}
