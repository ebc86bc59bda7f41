import type { Analysis } from '../../../common/records/analysis.ts'
import type { EntryNode, FileNode, MapEdge } from '../../../common/records/map.ts'
import { edgesIn, opsByFile } from './analysis-index.ts'

/** The part of a file that belongs to an entry point. Other entry points may have their code in the same file. */
export interface OwnCode {
  /** Its functions in this file. */
  fns: ReadonlySet<string>
  /** Whether an effect outside of functions may belong to the entry point. */
  hasInline(effect: MapEdge): boolean
}

/** Returns undefined if it is unknown which code belongs to the entry point. */
export function ownCode(analysis: Analysis, entry: EntryNode, file: FileNode): OwnCode | undefined {
  const called = functionsCalled(entry, file)
  const others = analysis.nodes.filter((node): node is EntryNode => node.type === 'entry' && node !== entry)
  if (entry.file !== file.file) {
    const edgesTo = edgesIn(analysis)
    const led = new Set(edgesTo.get(file.id)?.map((at) => analysis.edges[at]!.from))
    const isShared = called.length > 0 || others.some((other) => led.has(other.id))
    const fns = new Set(isShared ? called : file.fnNames)
    return entry.calls.length > 0 ? { fns, hasInline: () => true } : undefined
  }
  const beside = others.filter((other) => other.file === entry.file)
  const end = Math.min(...beside.flatMap(({ line }) => (line > entry.line ? line : [])))
  const isOwn = ({ line }: { line: number }) => line >= entry.line && line < end
  const ops = (opsByFile(analysis).get(file.file) ?? []).filter((op) => op.change === 'added')
  const helpers = new Set([...beside.flatMap((other) => functionsCalled(other, file)), ...calledWithin(file)])
  const own = ops.filter((op) => isOwn(op) && !(op.fn && helpers.has(op.fn)))
  if (entry.calls.length + own.length === 0) return undefined
  return {
    fns: new Set([...called, ...own.flatMap((op) => op.fn ?? [])]),
    hasInline({ to }) {
      const inline = ops.filter((op) => op.fn === null && to === `sink:${op.target}`)
      return inline.length === 0 || inline.some(isOwn)
    },
  }
}

function functionsCalled({ calls }: EntryNode, { file }: FileNode): string[] {
  return calls.flatMap((call) => (call.file === file ? call.fn : []))
}

/** Returns the functions of a file that others in it call. */
function calledWithin({ localCalls = {} }: FileNode): string[] {
  return Object.entries(localCalls).flatMap(([fn, called]) => called.filter((other) => other !== fn))
}
