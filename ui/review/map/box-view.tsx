import { type NodeProps, NodeResizer } from '@xyflow/react'
import { memo, useCallback } from 'react'
import { draw } from '../../kit/draw.ts'
import { fitName } from '../../kit/fit-names.ts'
import type { Html } from '../../kit/html.ts'
import { BOX_H } from './geometry.ts'
import type { BoxNode } from './graph-view.ts'

const LEAST_W = 120
/** What the first line holds beside the name: its padding and glyph, and the mark of a risk. */
const BESIDE_NAME = 48
const BANG = 20
/** The room that a compact box has for its name, which is written larger there. */
const COMPACT_NAME = 108

export const BoxView = memo(function BoxView({ data: { box, rect } }: NodeProps<BoxNode>) {
  if (box.compact) {
    return (
      <div className="fold" data-tip={box.title}>
        {box.label}
      </div>
    )
  }
  const isCompact = rect.height < BOX_H
  const nameWidth = isCompact ? COMPACT_NAME : rect.width - BESIDE_NAME - (box.bang ? BANG : 0)
  return (
    <>
      {box.selected && !isCompact && <NodeResizer minWidth={LEAST_W} minHeight={BOX_H} />}
      <div className={box.sev ? `mbox ${box.sev}` : 'mbox'} data-tip={box.title} data-tip-delay="400">
        <div className="top">
          {box.glyph && <Glyph of={box.glyph} />}
          {box.bang && (
            <b className="bang" data-tip={box.bang}>
              !
            </b>
          )}
          <span className="label">{fitBoxLabel(box.label, nameWidth)}</span>
        </div>
        {(box.kind || box.stat) && (
          <div className="second">
            {box.kind && <span className="cut">{box.kind}</span>}
            {box.stat && <span className="plus">+{box.stat.added}</span>}
            {!!box.stat?.removed && <span className="minus">−{box.stat.removed}</span>}
          </div>
        )}
      </div>
    </>
  )
})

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
  return fitName(text, width, boxFont, { hideCodeExt: true })
}
