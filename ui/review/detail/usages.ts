import { isEarlierCode } from '../../../common/effect-kinds.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { EffectOp, ServiceOp } from '../../../common/records/findings.ts'
import { pageState } from '../../core/state/state.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { panelSectionHtml } from '../../kit/pieces/sections.ts'
import { fileName } from '../../kit/pieces/text.ts'
import { addedLines, serviceOpsOn } from '../flow/analysis-index.ts'
import { selectedNode } from '../model/selection.ts'

/** A place in the code that uses the selected effect. */
interface Usage extends Pick<ServiceOp, 'verb' | 'file' | 'line' | 'code'> {
  fn: string | null
  /** The service that `fn` belongs to. */
  service?: string
  /** The table, if the selected node stands for several. */
  table?: string
  /** Removed by the change. */
  gone?: boolean
}

export function renderUsagesTab(): Html {
  const { analysis } = pageState
  const node = selectedNode()
  if (!analysis || !node) return html``
  const direct = analysis.ops.filter(
    (op) => op.kind !== 'schema' && `sink:${op.target}` === node.id && !isEarlierCode(op),
  )
  const changed = direct.filter((op) => isChanged(analysis, op))
  const services = serviceOpsOn(analysis, node.id).map((op) => ({ ...op, ...(op.isGroup && { table: op.label }) }))
  if (direct.length + services.length === 0) return html`<p class="empty">No changed code touches it directly.</p>`
  return html`${section('Changed in this change', changed.map(asUsage))}${section(
    'Already there',
    direct.filter((op) => !changed.includes(op)).map(asUsage),
    'in files this change touches',
  )}${section('Through existing services', services, "code this change didn't touch")}`
}

/** A removed operation has a line number of the base, so it can't be looked up among the added lines. */
function isChanged(analysis: Analysis, { change, file, line }: EffectOp): boolean {
  return (
    change === 'removed' ||
    (addedLines(analysis)
      .get(file)
      ?.some(({ newNo }) => newNo === line) ??
      false)
  )
}

function asUsage(op: EffectOp): Usage {
  return { ...op, gone: op.change === 'removed' }
}

function section(title: string, usages: readonly Usage[], note?: string): Html | false {
  return (
    usages.length > 0 &&
    panelSectionHtml(title, html`${note && html`<p class="note">${note}</p>`}${usages.map(rowHtml)}`, usages.length)
  )
}

function rowHtml({ verb, fn, service, table, gone, file, line, code }: Usage): Html {
  // Check `gone` first: the function of a removed line is unknown.
  const outside = gone ? code : '(module)'
  const runs = fn ? `${service ? `services.${service}.` : ''}${fn}()` : outside
  const tip = gone ? 'This change takes it away' : !fn && 'Not in a named function'
  return html`<button class="urow${gone && ' gone'}" data-usage="${file}|${line}" data-removed="${gone && ''}" title="${code}">${
    table && html`<small class="cut">${table}</small>`
  }<span class="verb">${verb}</span><span class="name cut" data-tip="${tip}">${runs}</span><span class="end">${fileName(file)}:${line}</span></button>`
}
