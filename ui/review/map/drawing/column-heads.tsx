import { useReactFlow, useStore, useViewport } from '@xyflow/react'
import { BOX_W, type ColumnJump, columnJumps, type MapColumn } from '../layout/geometry.ts'
import { movement } from './motion.ts'

const SHORT_LABELS: Record<string, string> = {
  'Entry points': 'Entry',
  Handlers: 'Handler',
  Services: 'Service',
  'Data access': 'Data',
}
const NO_HEADS_ZOOM = 0.35
const SHORT_HEADS_ZOOM = 0.6
/** Where heads start at the earliest, in pixels: without and with a button for more columns. */
const LEFT = 12
const BESIDE_JUMP = 108
const LEAST_HEAD = 40
/** In a narrower map, this button shows only a number. */
const ROOM_FOR_WORDS = 260
const BESIDE_NUMBER = 60

/** The names of the columns. The only component that is rendered with each movement of the view. */
export function ColumnHeads({ columns }: { columns: readonly MapColumn[] }) {
  const view = useViewport()
  const width = useStore((state) => state.width)
  const { setViewport } = useReactFlow()
  if (view.zoom < NO_HEADS_ZOOM) return null
  const { left, right } = columnJumps(columns, view, width)
  const besideJump = width < ROOM_FOR_WORDS ? BESIDE_NUMBER : BESIDE_JUMP
  const last = right ? width - besideJump : width
  const heads = columns.flatMap(({ label, x }) => {
    const start = x * view.zoom + view.x
    const at = Math.max(start, left ? besideJump : LEFT)
    const room = Math.min(start + BOX_W * view.zoom, last) - at
    return room > LEAST_HEAD ? { label, at, room } : []
  })
  const countOf = ({ count }: ColumnJump) =>
    width < ROOM_FOR_WORDS ? count : `${count} column${count === 1 ? '' : 's'}`
  const goTo = ({ x }: ColumnJump) => void setViewport({ ...view, x }, movement(180))
  return (
    <div className="colheads" aria-hidden="true">
      {heads.map(({ label, at, room }) => (
        <span key={label} style={{ left: at, maxWidth: room }}>
          {view.zoom < SHORT_HEADS_ZOOM ? (SHORT_LABELS[label] ?? label) : label}
        </span>
      ))}
      {left && (
        <button type="button" tabIndex={-1} className="coljump left" onClick={() => goTo(left)}>
          ← {countOf(left)}
        </button>
      )}
      {right && (
        <button type="button" tabIndex={-1} className="coljump right" onClick={() => goTo(right)}>
          +{countOf(right)} →
        </button>
      )}
    </div>
  )
}
