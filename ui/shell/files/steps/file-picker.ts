import type { AnalysisFile } from '../../../../common/records/analysis.ts'
import { filesByPath } from '../../../core/change/change-index.ts'
import { changeOpen } from '../../../core/change/changes.ts'
import { fitChangeNames } from '../../../core/change/fit-change-names.ts'
import { storyFile } from '../../../core/change/open-story.ts'
import { closeLayer, type Layer, openLayer, placeBelow } from '../../../core/layers/layers.ts'
import { pageState } from '../../../core/state/state.ts'
import { viewedState } from '../../../core/viewed.ts'
import { on } from '../../../kit/events.ts'
import { draw } from '../../../kit/markup/draw.ts'
import { byId, byIdOrNew } from '../../../kit/markup/elements.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { fileName } from '../../../kit/pieces/text.ts'
import { reviewFileOrder } from '../../../review/attention/attention.ts'
import { currentFile } from '../../../review/model/selection.ts'
import { plainText } from '../../../text/inline.ts'
import { openFile, stepFile } from './file-steps.ts'

interface Picker {
  text: string
  /** The paths that contain the text, and the index of the highlighted one. */
  files: readonly string[]
  at: number
}

let picker: Picker | null = null

export function startFilePicker(): void {
  on('click', '#story [data-file-step]', ({ dataset }) => stepFile(dataset.fileStep === '1' ? 1 : -1, false))
  on('click', '#stepPick', openFilePicker)
  on('input', '#stepq', (field) => search((field as HTMLInputElement).value))
  on('click', '#slist [data-pick]', ({ dataset }) => pick(dataset.pick!))
}

const layer: Layer = {
  el: () => document.getElementById('steppick'),
  button: '#stepPick',
  keys: takeKey,
  close: (why) => {
    picker = null
    layer.el()?.remove()
    if (why === 'escape') document.getElementById('stepPick')?.focus()
  },
}

function openFilePicker(): void {
  const anchor = document.getElementById('stepPick')
  if (!anchor || !changeOpen()) return
  closeLayer(layer)
  const el = byIdOrNew('steppick', { className: 'pop', role: 'dialog', ariaLabel: 'Find a file' })
  const files = reviewFileOrder()
  show({ text: '', files, at: Math.max(0, files.indexOf(currentFile() ?? '')) })
  placeBelow(el, anchor, { width: 360, align: 'left' })
  fitChangeNames(el)
  openLayer(layer)
  byId('stepq').focus({ preventScroll: true })
}

function search(text: string): void {
  const wanted = text.toLowerCase()
  const files = reviewFileOrder().filter((path) => path.toLowerCase().includes(wanted))
  show({ text, files, at: 0 })
}

function takeKey(event: KeyboardEvent): boolean {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
  if (!picker || event.isComposing || !(step || event.key === 'Enter')) return false
  event.preventDefault()
  event.stopPropagation()
  const { files, at } = picker
  if (files.length === 0) return true
  if (step) show({ ...picker, at: (at + step + files.length) % files.length })
  else pick(files[at]!)
  return true
}

function pick(path: string): void {
  closeLayer(layer)
  openFile(path)
}

function show({ text, files, at }: Picker): void {
  // Another change may have been opened, or files may have left the change.
  if (!changeOpen()) {
    closeLayer(layer)
    return
  }
  const known = filesByPath(pageState.analysis!)
  const there = files.filter((path) => known.has(path))
  picker = { text, files: there, at: Math.max(0, Math.min(at, there.length - 1)) }
  const el = byId('steppick')
  if (draw(el, pickerView(picker))) fitChangeNames(el)
  el.querySelector('.on')?.scrollIntoView({ block: 'nearest' })
}

function pickerView({ text, files, at }: Picker): Html {
  const current = currentFile()
  const known = filesByPath(pageState.analysis!)
  const rows = files.map((path, place) => rowHtml(known.get(path)!, place === at, path === current))
  return html`<input id="stepq" class="field" role="combobox" aria-controls="slist" aria-expanded="true" aria-activedescendant="${files.length > 0 && 'steprow'}" value="${text}" placeholder="Find a file" aria-label="Find a file" autocomplete="off" spellcheck="false">
    <div id="slist" role="listbox" aria-label="Files">${files.length > 0 ? rows : html`<p class="hint">No files match.</p>`}</div>`
}

function rowHtml({ path, status }: AnalysisFile, on: boolean, current: boolean): Html {
  const name = fileName(path)
  const told = storyFile(path)
  const line = plainText(told?.change ?? told?.fixed ?? '')
  return html`<div class="srow${on && ' on'}${current && ' cur'}" id="${on && 'steprow'}" role="option" aria-selected="${String(on)}" data-pick="${path}">${markHtml(path, status)}<span class="name cut${status === 'deleted' && ' deleted'}" data-full="${name}" title="${path}">${name}</span>${line && html`<small class="cut">${line}</small>`}</div>`
}

function markHtml(path: string, status: AnalysisFile['status']): Html {
  const viewed = viewedState(path)
  if (viewed === 'viewed') return html`<i class="smark" role="img" aria-label="Viewed">✓</i>`
  if (viewed === 'changed') return html`<i class="smark" role="img" aria-label="Changed since viewed">◌</i>`
  return status === 'added'
    ? html`<i class="newfile" role="img" aria-label="New file"></i>`
    : html`<i class="smark"></i>`
}
