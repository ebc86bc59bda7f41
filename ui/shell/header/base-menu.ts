import type { BaseOption } from '../../../common/records/work.ts'
import { currentChange } from '../../core/changes.ts'
import { openLayer, placeBelow } from '../../core/layers.ts'
import { sessionQuery } from '../../core/page-api.ts'
import { getJson, postJson } from '../../core/requests.ts'
import { pageState } from '../../core/state.ts'
import { draw } from '../../kit/draw.ts'
import { on } from '../../kit/events.ts'
import { type Html, html } from '../../kit/html.ts'
import { icons } from '../../kit/icons.ts'
import { plural } from '../../kit/text.ts'
import { toast } from '../../kit/toast.ts'
import { applySessions } from '../open/bookkeeping.ts'
import { menuLayer } from '../open/menu-layer.ts'

const WIDTH = 322
/** By then the engine has counted the change against its new base. */
const RELOAD_MS = 1500

interface BaseOptions {
  options: BaseOption[]
  /** The person chose the present one. */
  picked: boolean
}

export function startBaseMenu(): void {
  on('click', '#baseBtn', (button) => void (document.getElementById('baseMenu') ? closeMenu() : openBaseMenu(button)))
  on('click', '#baseMenu [data-base]', ({ dataset }) => {
    closeMenu()
    void pickBase(dataset.base!, dataset.label!)
  })
}

const layer = menuLayer('baseMenu', 'baseBtn', closeMenu)

/** Offers what the open change could be compared with, under the given element. */
export async function openBaseMenu(anchor: Element): Promise<void> {
  const { cur } = pageState
  const reply = await getJson<BaseOptions>(`/api/base-options${sessionQuery()}`).catch(() => undefined)
  if (!reply?.options || cur !== pageState.cur) return
  closeMenu()
  const menu = document.createElement('div')
  menu.id = 'baseMenu'
  menu.className = 'menu'
  menu.role = 'menu'
  document.body.append(menu)
  draw(menu, menuView(reply, currentChange()?.target ?? ''))
  placeBelow(menu, anchor, { width: WIDTH, align: 'left', gap: 6 })
  openLayer(layer)
  menu.querySelector<HTMLElement>('[aria-checked=true]')?.focus()
}

function closeMenu(): void {
  document.getElementById('baseMenu')?.remove()
}

function menuView({ options, picked }: BaseOptions, target: string): Html {
  return html`<h4>Compare with</h4>
    ${entryView({ ref: '', label: 'Automatic' }, picked ? 'Let Quillo work it out' : `Now ${target}`, !picked)}
    ${options.length > 0 && html`<hr>`}
    ${options.map((option) => entryView(option, `${plural(option.ahead, 'commit')} ahead`, picked && option.label === target))}`
}

function entryView({ ref, label }: Pick<BaseOption, 'ref' | 'label'>, note: string, isOn: boolean): Html {
  return html`<button role="menuitemradio" aria-checked="${String(isOn)}" data-base="${ref}" data-label="${label}"><span class="cut">${label}</span>${isOn && icons.check}<small>${note}</small></button>`
}

/** Compares the open change with another branch; an empty ref leaves the choice to the engine. */
async function pickBase(ref: string, label: string): Promise<void> {
  const { ok } = await postJson(`/api/base${sessionQuery()}`, { ref: ref || null })
  if (!ok) {
    toast('Couldn’t change the base')
    return
  }
  toast(ref ? `Comparing with ${label}` : 'Quillo picks the base again')
  setTimeout(() => void applySessions(), RELOAD_MS)
}
