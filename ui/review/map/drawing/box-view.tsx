import { type NodeProps, NodeResizer, useStore } from '@xyflow/react'
import { memo, useCallback } from 'react'
import { fitLabel } from '../../../core/change/fit-change-names.ts'
import { draw } from '../../../kit/markup/draw.ts'
import type { Html } from '../../../kit/markup/html.ts'
import { grouped } from '../../../kit/pieces/text.ts'
import { BOX_H } from '../layout/geometry.ts'
import type { BoxNode } from './graph-view.ts'

const LEAST_W = 120
/** Widths in the first line besides the name: padding with the glyph, and the mark of a risk. */
const BESIDE_NAME = 48
const BANG = 20
const COMPACT_PADDING = 18
/** The font size on the screen, relative to a box in full size. */
const COMPACT_FONT = 10 / 13
/** Names in compact boxes are fitted again when the zoom has changed by this much. */
const ZOOM_STEP = 0.02

export const BoxView = memo(function BoxView({ data: { box, rect } }: NodeProps<BoxNode>) {
  if (box.compact) {
    return (
      <div className="fold" data-tip={box.title}>
        {box.label}
      </div>
    )
  }
  const isCompact = rect.height < BOX_H
  return (
    <>
      {box.selected && !isCompact && <NodeResizer minWidth={LEAST_W} minHeight={BOX_H} />}
      <div
        ref={box.selected ? readOut : null}
        className={box.sev ? `mbox ${box.sev}` : 'mbox'}
        data-tip={box.title}
        data-tip-delay="400"
      >
        <div className="top">
          {box.glyph && <Glyph of={box.glyph} />}
          {box.bang && (
            <b className="bang" data-tip={box.bang}>
              !
            </b>
          )}
          {isCompact ? (
            <CompactLabel of={box.label} width={rect.width - COMPACT_PADDING} />
          ) : (
            <Label of={box.label} width={rect.width - BESIDE_NAME - (box.bang ? BANG : 0)} />
          )}
        </div>
        {(box.kind || box.stat) && (
          <div className="second">
            {box.kind && <span className="cut">{box.kind}</span>}
            {!!box.stat?.added && <span className="plus">+{grouped(box.stat.added)}</span>}
            {!!box.stat?.removed && <span className="minus">−{grouped(box.stat.removed)}</span>}
          </div>
        )}
      </div>
    </>
  )
})

/** Makes screen readers read the selected box, although the map has the focus. */
function readOut(box: HTMLElement | null): void {
  const map = box?.closest('#map')
  if (map) map.ariaActiveDescendantElement = box!.closest('[role="group"]')
}

/** A name that has the same size on the screen at any zoom. */
function CompactLabel({ of, width }: { of: string; width: number }) {
  const zoom = useStore(({ transform }) => Math.floor(transform[2] / ZOOM_STEP) * ZOOM_STEP)
  return <Label of={of} width={(width * zoom) / COMPACT_FONT} />
}

function Label({ of, width }: { of: string; width: number }) {
  return <span className="label">{fitBoxLabel(of, width)}</span>
}

function Glyph({ of }: { of: Html }) {
  const show = useCallback(
    (el: HTMLElement | null) => {
      if (el) draw(el, of)
    },
    [of],
  )
  return <span className="glyph" ref={show} />
}

let boxFont: string | undefined

function fitBoxLabel(text: string, width: number): string {
  boxFont ??= `500 13px ${getComputedStyle(document.documentElement).getPropertyValue('--mono') || 'monospace'}`
  return fitLabel(text, width, boxFont)
}
