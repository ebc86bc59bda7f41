import { useReactFlow, useStore, useViewport } from '@xyflow/react'
import { BOX_W, type ColumnJump, columnJumps, type MapColumn } from './geometry.ts'
import { moveTime } from './motion.ts'

const SHORT_LABELS: Record<string, string> = {
  'Entry points': 'Entry',
  Handlers: 'Handler',
  Services: 'Service',
  'Data access': 'Data',
}
const NO_HEADS_ZOOM = 0.35
const SHORT_HEADS_ZOOM = 0.6

/** The names of the columns. It alone follows each movement of the view. */
export function ColumnHeads({ columns }: { columns: readonly MapColumn[] }) {
  const view = useViewport()
  const width = useStore((state) => state.width)
  const { setViewport } = useReactFlow()
  if (view.zoom < NO_HEADS_ZOOM) return null
  const { left, right } = columnJumps(columns, view, width)
  const goTo = ({ x }: ColumnJump) => void setViewport({ ...view, x }, { duration: moveTime(180) })
  return (
    <div className="colheads" aria-hidden="true">
      {columns.map(({ label, x }) => (
        <span key={label} style={{ left: x * view.zoom + view.x, maxWidth: BOX_W * view.zoom }}>
          {view.zoom < SHORT_HEADS_ZOOM ? (SHORT_LABELS[label] ?? label) : label}
        </span>
      ))}
      {left && (
        <button type="button" tabIndex={-1} className="coljump left" onClick={() => goTo(left)}>
          ← {columnCount(left)}
        </button>
      )}
      {right && (
        <button type="button" tabIndex={-1} className="coljump right" onClick={() => goTo(right)}>
          +{columnCount(right)} →
        </button>
      )}
    </div>
  )
}

function columnCount({ count }: ColumnJump): string {
  return `${count} column${count === 1 ? '' : 's'}`
}
