import { openExplain } from '../aids/explain/explain.ts'
import { openSettings } from '../aids/settings/settings.ts'
import { explainTarget, hasMore, toggleStripFold } from '../aids/story/strip.ts'
import { toggleStepChecks } from '../aids/verdicts/risk-actions.ts'
import { hasCommentWalks, switchMenu } from '../aids/walks/views/comment-walk-menu.ts'
import { commentOnStep } from '../aids/walks/walking/ask-agent.ts'
import { openWalkthrough } from '../aids/walks/walking/opening.ts'
import { goToStep, stepToOtherFile } from '../aids/walks/walking/steps.ts'
import { canWalk, changeOpen, currentChange } from '../core/change/changes.ts'
import { toggleLayer } from '../core/layers/layers.ts'
import { stepCheckRisks } from '../core/risk-model.ts'
import type { ShortcutId } from '../core/shortcuts.ts'
import { aidsState } from '../core/state/aids-state.ts'
import { reviewState } from '../core/state/review-state.ts'
import { desktop, exportedPage, pageState } from '../core/state/state.ts'
import { toggleViewed } from '../core/viewed.ts'
import { currentStep, tourState } from '../core/walk-model.ts'
import { gotoAttention } from '../review/attention/attention.ts'
import { closing } from '../review/closing.ts'
import {
  activateCursorRow,
  commentAtCursor,
  expandNearestFold,
  moveCursorLine,
  moveToChangeBlock,
} from '../review/diff/cursor.ts'
import { composeOnSelection, extendSelection, selectCursorLine } from '../review/lines/selection.ts'
import { explainSelectedLines } from '../review/lines/why.ts'
import { mapControls } from '../review/map/drawing/view.tsx'
import { toggleMinimap } from '../review/map/tools.ts'
import { toggleWide } from '../review/map/wide.ts'
import { currentDiff } from '../review/model/scroll.ts'
import { selectedNode } from '../review/model/selection.ts'
import { panelTabs } from '../review/model/tabs.ts'
import { openFind } from '../review/pane/find/find.ts'
import { panelRows, takeFocus } from '../review/pane/focus.ts'
import { choosePlace } from '../review/pane/tab-row.ts'
import { agentTabAvailable, openAgentTab, sendAgentMessage } from '../review/talk/agent-tab.ts'
import { cancelReply, startReply } from '../review/talk/card-controls.ts'
import { addComment, sendReply } from '../review/talk/sending/messages.ts'
import { agentSendAction } from '../review/talk/sending/send-action.ts'
import { openReviewForm } from '../shell/changes/review-form.ts'
import { openCodebaseFind, showWholeCard, stepCard } from '../shell/codebase/start.ts'
import {
  archiveAtCursor,
  focusList,
  focusTree,
  listFocused,
  moveListCursor,
  moveTreeCursor,
  treeFocused,
  viewedTarget,
} from '../shell/files/cursors.ts'
import { cycleChanges } from '../shell/files/cycle.ts'
import { toggleChangedOnly } from '../shell/files/start.ts'
import { stepFile } from '../shell/files/steps/file-steps.ts'
import { filesShown } from '../shell/files/tree/side-prefs.ts'
import { copyFilePath, refreshChange, requestOpenInEditor } from '../shell/header/change-actions.ts'
import { reveal, togglePanel, toggleSidebar } from '../shell/layout/start.ts'
import { mapShown } from '../shell/open/map-shown.ts'
import { wrapAsCode } from '../text/code-marks.ts'
import {
  askAboutAll,
  askAboutCheck,
  focusMap,
  focusPane,
  movePanelRow,
  moveTimeline,
  toggleMore,
  toggleResolved,
} from './actions.ts'
import { alone, anyOf, cmd, type KeyTest, option, plain, shifted, typed } from './key-tests.ts'
import { focused, focusedCard, focusedCheck, inDiff, isFocused, onButton, onLink, onPanelRow } from './keys/focus.ts'
import { toggleKeySheet } from './keys/start.ts'
import { stepBack } from './moves/escape.ts'
import { goBack, goHistory } from './moves/history.ts'
import { moveOnMap } from './moves/map-moves.ts'
import { closePalette, openPalette, paletteOpen } from './palette/start.ts'

interface Binding {
  key: KeyTest
  /** The shortcut also works while the user is writing in a field. */
  inFields?: true
  when?(): boolean
  run(event: KeyboardEvent): void
}

const isLive = () => !exportedPage
const inCodebase = () => pageState.openId === 'atlas'
const inChange = () => currentChange() !== undefined
const noIssue = () => reviewState.issueSel === null
const walking = () => tourState.tour !== null && changeOpen()
const walkingOffButtons = () => walking() && !onButton()
const explaining = () => aidsState.explainOpen !== null
const offersToExplain = () => document.querySelector('#explainSheet .btn[data-explain]') !== null
/** Whether the page offers to explain the selection with Enter. */
const offersDetail = () => (aidsState.stripMore || offersToExplain()) && explainTarget() !== undefined
/** Whether the tree's cursor is on the file to explain. Enter would only open that file again. */
const onOfferedFile = () => treeFocused() && offersDetail() && viewedTarget() === explainTarget()
const down = ({ key }: KeyboardEvent) => (/^(j|ArrowDown)$/i.test(key) ? 1 : -1)

/** Leaves Enter to a focused button or link. */
const enter: KeyTest = (event) => plain('Enter')(event) && !onButton() && !onLink()
const nextBracket = typed(']', 'BracketRight')
const previousBracket = typed('[', 'BracketLeft')
/** Leaves the arrow keys to the map or the tree while it has the focus. */
const walkArrow =
  (name: string): KeyTest =>
  (event) =>
    plain(name)(event) && !isFocused('map') && !treeFocused()
const controlTab =
  (shift: boolean): KeyTest =>
  (event) =>
    event.ctrlKey && cmd('Tab', { shift })(event)

function panelTab(digit: number): Pick<Binding, 'key' | 'run'> {
  return { key: cmd(`Digit${digit}`, { alt: true }), run: () => choosePlace(digit) }
}

function findInPane(): void {
  reveal('panel')
  openFind()
}

/** Runs an action, and moves the focus to the pane once it shows the result. */
function thenPane(run: () => void): () => void {
  return () => {
    takeFocus()
    run()
  }
}

/** The key, condition and action of each shortcut. */
export const bindings: Record<ShortcutId, Binding> = {
  keys: { key: (event) => event.key === '?' && !cmd('?')(event), run: () => toggleKeySheet() },
  keys2: { key: cmd('/'), inFields: true, run: () => toggleKeySheet() },
  palette: {
    key: cmd('k', { shift: false }),
    inFields: true,
    run: () => (paletteOpen() ? closePalette() : openPalette('all')),
  },
  paletteCmd: { key: cmd('p', { shift: true }), inFields: true, run: () => openPalette('command') },
  paletteFile: {
    key: cmd('p', { shift: false }),
    inFields: true,
    when: changeOpen,
    run: () => openPalette('file'),
  },
  sidebar: { key: cmd('b', { alt: false, shift: false }), inFields: true, run: toggleSidebar },
  panelToggle: { key: cmd('KeyB', { alt: true }), inFields: true, when: changeOpen, run: togglePanel },
  review: { key: cmd('n', { shift: true }), when: isLive, run: openReviewForm },
  back: { key: (event) => event.key === 'Escape', run: stepBack },
  histBack: {
    // Alt+Left would otherwise make the browser leave the page.
    key: anyOf(cmd('['), (event) => event.altKey && event.key === 'ArrowLeft' && closing.peek.isOpen()),
    inFields: true,
    run: goBack,
  },
  histFwd: { key: cmd(']'), inFields: true, run: () => goHistory(1) },
  feedback: {
    key: cmd('KeyF', { alt: true, shift: false }),
    inFields: true,
    when: () => pageState.feedback !== null && !desktop,
    run: () => pageState.feedback!.toggle('shortcut'),
  },
  codeWrap: {
    key: cmd('e', { alt: false, shift: false }),
    inFields: true,
    when: () => isFocused('atext', 'rtext', 'ctext', 'nText'),
    run: () => wrapAsCode(focused() as HTMLTextAreaElement),
  },
  find: {
    key: cmd('f', { shift: false }),
    inFields: true,
    when: () => inChange() || inCodebase(),
    run: () => (inCodebase() ? openCodebaseFind() : findInPane()),
  },
  cbNext: {
    key: anyOf(plain('j', 'k'), enter),
    when: () => inCodebase() && !listFocused(),
    run: (event) => (event.key === 'Enter' ? showWholeCard() : stepCard(down(event))),
  },

  selLine: { key: alone('s'), when: inDiff, run: () => selectCursorLine() },
  selDown: { key: anyOf(plain('J'), shifted('ArrowDown')), when: inDiff, run: () => extendSelection(1) },
  selUp: { key: anyOf(plain('K'), shifted('ArrowUp')), when: inDiff, run: () => extendSelection(-1) },
  why: {
    key: alone('y'),
    when: () => isLive() && currentDiff() !== null,
    run: () => explainSelectedLines(),
  },
  selAsk: {
    key: alone('a', 'c'),
    // Without a selection, the comment is about the cursor's line. In a walkthrough, `tourComment` applies instead.
    when: () => reviewState.lineSel !== null || (inDiff() && !walking()),
    run: () => (reviewState.lineSel ? composeOnSelection() : commentAtCursor()),
  },

  tourNext: {
    key: anyOf(walkArrow('ArrowRight'), alone(' ')),
    when: walkingOffButtons,
    run: () => goToStep(tourState.tour!.step + 1),
  },
  tourPrev: {
    key: anyOf(walkArrow('ArrowLeft'), shifted(' ')),
    when: walkingOffButtons,
    run: () => goToStep(tourState.tour!.step - 1),
  },
  tourFileNext: { key: nextBracket, when: walking, run: () => stepToOtherFile(1) },
  tourFilePrev: { key: previousBracket, when: walking, run: () => stepToOtherFile(-1) },
  // `goToStep` limits the index to the last step.
  tourHome: {
    key: plain('Home', 'End'),
    when: walking,
    run: ({ key }) => goToStep(key === 'Home' ? 0 : 1_000_000_000),
  },
  tourComment: {
    key: alone('a', 'c'),
    when: () => walking() && currentStep() !== undefined && !pageState.target && !focusedCheck(),
    run: () => commentOnStep(),
  },
  tourSwitch: { key: plain('W'), when: () => walking() && hasCommentWalks(), run: () => toggleLayer(switchMenu) },
  tour: {
    key: plain('w'),
    when: canWalk,
    run() {
      // Remove the focus from the list or map, so that the arrow keys control the walkthrough.
      ;(focused() as HTMLElement | null)?.blur()
      void openWalkthrough()
    },
  },

  down: { key: plain('j', 'ArrowDown'), when: inDiff, run: () => moveCursorLine(1) },
  up: { key: plain('k', 'ArrowUp'), when: inDiff, run: () => moveCursorLine(-1) },
  hunkDown: { key: option('ArrowDown'), when: inDiff, run: () => moveToChangeBlock(1) },
  hunkUp: { key: option('ArrowUp'), when: inDiff, run: () => moveToChangeBlock(-1) },
  expand: { key: plain('x'), when: inDiff, run: () => expandNearestFold() },
  enter: { key: enter, when: () => inDiff() && !offersDetail(), run: () => activateCursorRow() },
  comment: {
    key: plain('c'),
    when: () => selectedNode() !== undefined && noIssue() && (pageState.tab === 'code' || inDiff()),
    run: () => commentAtCursor(),
  },
  next: { key: alone('n'), when: inChange, run: thenPane(() => gotoAttention(1)) },
  prev: { key: plain('N'), when: inChange, run: () => gotoAttention(-1) },

  agent: {
    key: cmd('j', { alt: false, shift: false }),
    inFields: true,
    when: () => changeOpen() && isLive(),
    run: () => openAgentTab(true),
  },
  agentSend: {
    key: cmd('Enter', { alt: false, shift: false }),
    inFields: true,
    when: () => isFocused('atext'),
    run: () => void sendAgentMessage(),
  },
  agentSendAlt: {
    key: cmd('Enter', { alt: true }),
    inFields: true,
    when: () => isFocused('atext') && agentSendAction().alt !== undefined,
    run: () => void sendAgentMessage(true),
  },
  agentEsc: {
    key: plain('Escape'),
    inFields: true,
    when: () => isFocused('atext'),
    run: () => document.getElementById('atl')?.focus(),
  },
  agentMove: {
    key: plain('j', 'k'),
    when: () => reviewState.agentTab && Boolean(focused()?.closest('#atl')),
    run: (event) => moveTimeline(down(event)),
  },
  add: {
    key: cmd('Enter', { shift: false }),
    inFields: true,
    when: () => isFocused('ctext'),
    run: () => void addComment(false),
  },
  addSend: {
    key: cmd('Enter', { shift: true }),
    inFields: true,
    when: () => isFocused('ctext'),
    run: () => void addComment(true),
  },
  replySend: { key: cmd('Enter'), inFields: true, when: () => isFocused('rtext'), run: () => void sendReply() },
  replyEsc: {
    key: plain('Escape'),
    inFields: true,
    when: () => isFocused('rtext'),
    run: () => cancelReply(),
  },
  reply: {
    key: plain('r'),
    when: () => focusedCard() !== null,
    run: () => startReply(focusedCard()!.dataset.cid!),
  },
  tourCheck: {
    key: plain('e'),
    when: () => walking() && !focusedCard() && !listFocused() && stepCheckRisks().length > 0,
    run: () => toggleStepChecks(),
  },
  resolve: { key: plain('e'), when: () => focusedCard() !== null, run: () => toggleResolved(focusedCard()!) },
  ask: {
    key: alone('a'),
    when: () => explaining() && focusedCheck() !== null,
    run: () => askAboutCheck(focusedCheck()!),
  },
  askAll: { key: plain('A'), when: () => document.querySelector('[data-xaskall]') !== null, run: askAboutAll },
  escField: {
    key: plain('Escape'),
    inFields: true,
    when: () => isFocused('ctext'),
    run: () => closing.composer.close(),
  },

  focusChanges: { key: cmd('1', { alt: false }), inFields: true, run: focusList },
  focusFiles: { key: cmd('2', { alt: false }), inFields: true, when: filesShown, run: focusTree },
  nextNeeds: { key: controlTab(false), inFields: true, run: () => cycleChanges(1, true) },
  prevNeeds: { key: controlTab(true), inFields: true, run: () => cycleChanges(-1, true) },
  nextChange: { key: cmd('ArrowDown', { alt: true }), inFields: true, run: () => cycleChanges(1, false) },
  prevChange: { key: cmd('ArrowUp', { alt: true }), inFields: true, run: () => cycleChanges(-1, false) },
  panelMove: {
    key: plain('j', 'k', 'ArrowDown', 'ArrowUp'),
    when: onPanelRow,
    run: (event) => movePanelRow(down(event)),
  },
  panelStart: {
    key: plain('j', 'k'),
    when: () => changeOpen() && (!focused() || isFocused('pane')) && panelRows().length > 0,
    run: () => movePanelRow(1),
  },
  listMove: {
    key: anyOf(plain('j', 'k', 'ArrowDown', 'ArrowUp'), (event) => plain('Enter')(event) && !onOfferedFile()),
    when: () => listFocused() || treeFocused(),
    run: ({ key }) => (listFocused() ? moveListCursor(key) : moveTreeCursor(key)),
  },
  treeLR: { key: plain('ArrowLeft', 'ArrowRight'), when: treeFocused, run: ({ key }) => moveTreeCursor(key) },
  archive: { key: plain('e'), when: listFocused, run: archiveAtCursor },
  pass: { key: plain('u'), when: changeOpen, run: () => toggleChangedOnly() },
  walkNext: { key: nextBracket, when: changeOpen, run: thenPane(() => stepFile(1, true, true)) },
  walkPrev: { key: previousBracket, when: changeOpen, run: thenPane(() => stepFile(-1, true)) },
  walkNextAny: { key: option('BracketRight'), when: changeOpen, run: () => stepFile(1, false) },
  walkPrevAny: { key: option('BracketLeft'), when: changeOpen, run: () => stepFile(-1, false) },
  viewed: { key: plain('v'), when: () => viewedTarget() !== null, run: () => toggleViewed(viewedTarget()!) },

  focusMap: { key: cmd('3', { alt: false }), inFields: true, when: mapShown, run: focusMap },
  focusPanel: { key: cmd('4', { alt: false }), inFields: true, run: focusPane },
  mapArrows: {
    key: plain('ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown'),
    when: () => isFocused('map'),
    run: ({ key }) => moveOnMap(key),
  },
  mapEnter: {
    key: plain('Enter'),
    when: () => isFocused('map') && selectedNode() !== undefined && !offersDetail(),
    run: focusPane,
  },
  fit: { key: shifted('Digit1'), when: mapShown, run: () => mapControls.fit() },
  zoomIn: { key: plain('=', '+'), when: mapShown, run: () => mapControls.zoomBy(1.2) },
  zoomOut: { key: plain('-'), when: mapShown, run: () => mapControls.zoomBy(1 / 1.2) },
  minimap: { key: plain('m'), when: mapShown, run: () => toggleMinimap() },
  wide: { key: cmd('\\'), inFields: true, run: () => toggleWide() },
  settings: {
    key: cmd(','),
    inFields: true,
    when: isLive,
    run: () => openSettings('general'),
  },
  more: { key: plain('i'), when: () => hasMore() || explaining(), run: toggleMore },
  explainEnter: {
    key: enter,
    when: offersDetail,
    run: () => openExplain(true),
  },
  fold: {
    key: plain('I'),
    when: () => changeOpen() && pageState.analysis!.files.length > 0,
    run: () => toggleStripFold(),
  },
  editor: {
    key: cmd('o', { shift: false }),
    when: () => inChange() && isLive(),
    run: requestOpenInEditor,
  },
  copyPath: {
    key: cmd('KeyC', { alt: true }),
    when: () => 'file' in (selectedNode() ?? {}),
    run: copyFilePath,
  },
  tab1: { ...panelTab(1), when: () => noIssue() && (selectedNode() !== undefined || agentTabAvailable()) },
  tab2: { ...panelTab(2), when: () => noIssue() && (hasTabs(2) || agentTabAvailable()) },
  tab3: { ...panelTab(3), when: () => noIssue() && selectedNode() !== undefined && agentTabAvailable() },
  refresh: { key: cmd('r', { shift: false }), when: () => inChange() && isLive(), run: refreshChange },
}

function hasTabs(count: number): boolean {
  const node = selectedNode()
  return node !== undefined && panelTabs(node).length >= count
}
