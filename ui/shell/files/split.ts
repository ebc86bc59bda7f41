import { on } from '../../kit/events.ts'
import { byId } from '../../kit/markup/elements.ts'
import { sayPlace, wireGutter } from '../layout/gutters.ts'
import { drawHeadings } from './tree/headings.ts'
import {
  filesShown,
  foldedSections,
  readSidePrefs,
  type SidePrefs,
  saveSidePrefs,
  sidePrefs,
} from './tree/side-prefs.ts'

/** In pixels. Keys move the gutter by pixels, which are converted to a share of this height. */
const USUAL_HEIGHT = 600
/** The share from which keys start if the user hasn't moved the gutter. */
const USUAL_SHARE = 0.4

/** Returns the heights of the changes and the files, as rows of a CSS grid. */
export function sectionRows({ frac, chgClosed, filesClosed }: SidePrefs, withFiles: boolean): [string, string] {
  const rest = 'minmax(0, 1fr)'
  if (!withFiles) return [rest, '0px']
  if (chgClosed) return ['36px', rest]
  if (filesClosed) return [rest, '36px']
  if (frac === undefined) return ['fit-content(62%)', 'minmax(92px, 1fr)']
  const share = Math.min(Math.max(frac, 0.15), 0.85)
  return [`minmax(92px, ${share}fr)`, `minmax(92px, ${1 - share}fr)`]
}

/** Divides the sidebar between the changes and the files. */
export function layoutSidebar(): void {
  const withFiles = filesShown()
  byId('secFiles').hidden = !withFiles
  byId('splitGutter').hidden = !withFiles
  const [changes, files] = sectionRows(sidePrefs, withFiles)
  const { style } = document.querySelector<HTMLElement>('.side')!
  style.setProperty('--changes-row', changes)
  style.setProperty('--files-row', files)
  sayPlace(byId('splitGutter'), sidePrefs.frac ?? USUAL_SHARE)
  const folded = foldedSections()
  byId('sessions').hidden = folded.changes
  byId('ftree').hidden = folded.files
  drawHeadings()
}

/** Changes the division of the sidebar and stores it. */
export function setSide(prefs: SidePrefs): void {
  share(prefs)
  saveSidePrefs()
}

function share(prefs: SidePrefs): void {
  Object.assign(sidePrefs, prefs)
  layoutSidebar()
}

export function startSplit(): void {
  readSidePrefs()
  on('click', '#chgFold', () => {
    const { chgClosed, filesClosed } = sidePrefs
    // Ignore clicks while there are no files: folding has no effect then, but would be stored.
    if (filesShown()) setSide({ chgClosed: !chgClosed, filesClosed: Boolean(chgClosed && filesClosed) })
  })
  on('click', '#filesFold', () => {
    const { chgClosed, filesClosed } = sidePrefs
    setSide({ filesClosed: !filesClosed, chgClosed: Boolean(filesClosed && chgClosed) })
  })
  wireGutter(byId('splitGutter'), 'y', {
    move: ({ clientY }) => share({ frac: shareAt(clientY), chgClosed: false, filesClosed: false }),
    reset: () => share({ frac: undefined }),
    step: (by) => share({ frac: (sidePrefs.frac ?? USUAL_SHARE) + by / USUAL_HEIGHT }),
    save: saveSidePrefs,
  })
}

function shareAt(y: number): number {
  const { top } = byId('secChanges').getBoundingClientRect()
  const { bottom } = byId('secFiles').getBoundingClientRect()
  return (y - top) / Math.max(1, bottom - top)
}
