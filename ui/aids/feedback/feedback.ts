import { FEEDBACK_TO } from '../../../common/build-settings.ts'
import { MAX_FEEDBACK } from '../../../common/feedback-kinds.ts'
import type { AccountStatus } from '../../../common/records/account.ts'
import type { AppInfo } from '../../../common/records/desktop.ts'
import type { FeedbackContext, FeedbackKind, FeedbackReport } from '../../../common/records/feedback.ts'
import { getJson, postJson, UNREACHABLE } from '../../core/engine/requests.ts'
import { closeLayer, isOpen, type Layer, openLayer } from '../../core/layers/layers.ts'
import { desktop, type Feedback } from '../../core/state/state.ts'
import { flag, readJson, writeJson } from '../../core/state/storage.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { html } from '../../kit/markup/html.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { toast } from '../../kit/toast.ts'
import { loadSetupInfo } from '../setup/setup-info.ts'
import { type Cover, redactionBoxes, redactShot } from './cover.ts'
import { feedbackPlace } from './place.ts'
import { type FeedbackState, renderFeedback, renderPreview } from './view.ts'
import { counter, mailText } from './words.ts'

const DRAFT = 'quillmap-feedback-draft'
const CONTACT = 'quillmap-feedback-contact'
const HINT = 'quillmap-feedback-hint'
const CHANNEL = 'beta'
const CAPTURE_WAIT_MS = 400
const STILL_SENDING_MS = 3000
const HINT_MS = 1500
const WIDTH = 360
const NOT_SENT = "Couldn't send. Your note is kept."

export function createFeedback({ signIn }: { signIn(): void }): Feedback {
  const state: FeedbackState = {
    text: '',
    kind: null,
    contact: readJson(CONTACT, false),
    ...readJson<{ text?: string; kind?: FeedbackKind | null }>(DRAFT, {}),
    wasCut: false,
    menu: false,
    unfolded: false,
    preview: false,
    sending: false,
    failed: false,
    capturing: false,
    captureFailed: false,
    mode: 'unknown',
    email: '',
  }
  const can = { capture: desktop?.capture !== undefined, diagnostics: desktop?.diagnostics !== undefined }
  let openedFrom = 'button'
  let app: AppInfo | null = null
  let ai: Pick<FeedbackContext, 'ai' | 'aiModel'> = {}
  let isShown = false
  let giveFocusBack = () => {}

  const pop = document.createElement('div')
  Object.assign(pop, { id: 'feedbackPop', className: 'pop', hidden: true })
  pop.setAttribute('role', 'dialog')
  pop.setAttribute('aria-label', 'Send feedback')
  const preview = document.createElement('div')
  Object.assign(preview, { id: 'feedbackPreview', className: 'sheet', hidden: true })
  document.body.append(pop, preview)

  const layer: Layer = {
    el: () => (isShown ? pop : null),
    button: '#feedbackBtn',
    shortcuts: (id) => id === 'feedback',
    keys: takeKey,
    close: closed,
  }
  const previewLayer: Layer = {
    el: () => (state.preview ? preview : null),
    modal: true,
    keys: takeKey,
    close() {
      state.preview = false
      preview.hidden = true
      document.getElementById('fbThumb')?.focus({ preventScroll: true })
    },
  }

  const context = (): FeedbackContext => ({
    ...(app && { appVersion: app.version, arch: app.arch, osVersion: app.os }),
    channel: CHANNEL,
    windowW: innerWidth,
    windowH: innerHeight,
    ...feedbackPlace(),
    ...ai,
    openedFrom,
  })

  function render(): void {
    drawButton()
    if (!isShown) return
    draw(pop, renderFeedback(state, context(), can))
    if (state.preview) draw(preview, renderPreview(state))
    place()
  }

  function drawButton(): void {
    const hasDraft = state.text.trim() !== ''
    const button = byId('feedbackBtn')
    draw(
      button,
      html`${icons.feedback}${(hasDraft || state.failed) && html`<i class="dot${state.failed && ' bad'}"></i>`}`,
    )
    button.setAttribute('aria-expanded', String(isShown))
    button.dataset.key = '⌥⌘F'
    const tip = state.failed ? "Couldn't send · your note is kept" : `Send feedback${hasDraft ? ' · draft kept' : ''}`
    if (isShown) delete button.dataset.tip
    else button.dataset.tip = tip
  }

  /** Over the button where there is one, else in the window's corner. */
  function place(): void {
    const [button, sidebar] = [byId('feedbackBtn'), byId('feedbackBtn').closest('nav, aside, #side')].map((el) =>
      el?.getBoundingClientRect(),
    )
    const isThere = !!button?.width && !!sidebar?.width && button.left >= 0 && button.left < innerWidth
    Object.assign(pop.style, {
      width: `${Math.min(WIDTH, innerWidth - 32)}px`,
      maxHeight: `${innerHeight - 96}px`,
      left: `${isThere ? Math.max(sidebar!.left + 8, 8) : 16}px`,
      bottom: `${isThere ? innerHeight - button!.top + 6 : 16}px`,
    })
  }

  const note = () => byId('fbText') as HTMLTextAreaElement

  async function open(from: string): Promise<void> {
    if (isShown) {
      note().focus()
      return
    }
    openedFrom = from
    if (!byId('account').hidden) {
      await loadFacts()
      sendMail()
      return
    }
    giveFocusBack = rememberFocus()
    void loadFacts().then(render)
    if (can.capture && !state.shot) await Promise.race([shoot(), wait(CAPTURE_WAIT_MS)])
    isShown = true
    pop.hidden = false
    Object.assign(state, { menu: false, status: state.failed ? { text: NOT_SENT, bad: true } : undefined })
    openLayer(layer)
    render()
    note().focus({ preventScroll: true })
    note().setSelectionRange(state.text.length, state.text.length)
  }

  function closed(): void {
    if (state.preview) closeLayer(previewLayer)
    Object.assign(state, { menu: false, unfolded: false })
    isShown = false
    pop.hidden = true
    drawButton()
    giveFocusBack()
  }

  const close = () => closeLayer(layer)

  async function loadFacts(): Promise<void> {
    const [account, info, facts] = await Promise.all([
      getJson<AccountStatus>('/api/account').catch(() => null),
      loadSetupInfo(),
      desktop?.getApp?.().catch(() => null),
    ])
    if (account) {
      state.mode = !account.required ? 'none' : account.person ? 'ok' : 'signin'
      state.email = account.person?.email ?? ''
    }
    if (info) {
      const { aiOn, local, hosted } = info
      ai = !aiOn
        ? { ai: 'off' }
        : local
          ? { ai: 'local', aiModel: local.model }
          : hosted
            ? { ai: 'hosted', aiModel: hosted.model }
            : {}
    }
    app = facts ?? app
  }

  /** Resolves when the app has taken the picture; it is made ready afterwards. */
  async function shoot(): Promise<void> {
    Object.assign(state, { capturing: true, captureFailed: false })
    let before: Cover | undefined
    try {
      before = redactionBoxes(isShown ? pop : null)
    } catch {
      // Too much to hide: then there is no picture.
    }
    const picture = before && (await desktop!.capture().catch(() => null))
    void finishShot(picture, before)
  }

  async function finishShot(picture: string | null | undefined, before: Cover | undefined): Promise<void> {
    try {
      // The page may have been drawn anew since the first look.
      const shot = picture && before && (await redactShot(picture, [before, redactionBoxes(isShown ? pop : null)]))
      state.shot = shot ? { ...shot, showText: false, on: true } : undefined
    } catch {
      state.shot = undefined
    }
    Object.assign(state, { capturing: false, captureFailed: !state.shot })
    render()
  }

  async function shootAgain(): Promise<void> {
    state.menu = false
    pop.style.visibility = 'hidden'
    for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
    await Promise.race([shoot(), wait(CAPTURE_WAIT_MS)])
    pop.style.visibility = ''
    render()
  }

  function keepDraft(): void {
    const { text, kind } = state
    writeJson(DRAFT, text || kind ? { text, kind } : undefined)
  }

  function clear(): void {
    Object.assign(state, { text: '', kind: null, shot: undefined, failed: false, wasCut: false, status: undefined })
    Object.assign(state, { captureFailed: false, menu: false })
    keepDraft()
  }

  async function send(): Promise<void> {
    if (state.sending || state.text.trim() === '') return
    if (state.mode === 'none') {
      sendMail()
      return
    }
    if (!navigator.onLine) {
      render()
      return
    }
    Object.assign(state, { sending: true, status: undefined })
    render()
    const stillSending = setTimeout(() => {
      state.status = { text: 'Still sending · you can close this' }
      render()
    }, STILL_SENDING_MS)
    const { text: message, kind, contact: contactOk, shot } = state
    const screenshot = shot?.on
      ? {
          data: shot.showText ? shot.shown : shot.hidden,
          text: shot.showText ? ('shown' as const) : ('hidden' as const),
        }
      : null
    const report: FeedbackReport = { message, kind, contactOk, context: context(), screenshot }
    const { ok, status, error } = await postJson('/api/account/feedback', report)
    clearTimeout(stillSending)
    state.sending = false
    if (ok) {
      clear()
      if (isShown) close()
      else render()
      toast('Feedback sent. Thank you.')
      return
    }
    state.failed = true
    const tip = error === UNREACHABLE && status ? `Quillo's servers answered ${status}.` : (error ?? '')
    if (status === 401) Object.assign(state, { mode: 'signin', status: undefined })
    else state.status = status === 429 || status === 400 ? { text: tip, bad: true } : { text: NOT_SENT, bad: true, tip }
    if (!isShown) toast("Couldn't send feedback", { label: 'Open', run: () => void open('button') })
    render()
  }

  /** The draft stays: nobody knows whether the mail is sent. */
  function sendMail(): void {
    state.menu = false
    const text = mailText(state.text, context())
    if (desktop?.feedback) desktop.feedback(text)
    else {
      const subject = `Quillo feedback (${app?.version ?? 'dev'} ${CHANNEL})`
      window.open(
        `mailto:${FEEDBACK_TO}?subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(text)}`,
        '_self',
      )
    }
    render()
  }

  const ACTIONS: Record<string, () => void> = {
    shoot: () => void shootAgain(),
    mail: sendMail,
    diagnostics() {
      state.menu = false
      desktop!.diagnostics()
      render()
    },
    discard() {
      clear()
      render()
      note().focus()
    },
    unfold() {
      state.unfolded = !state.unfolded
      render()
    },
    signin() {
      close()
      signIn()
    },
    shot() {
      if (state.shot) state.shot.on = !state.shot.on
      render()
    },
    text() {
      if (!state.shot?.on) return
      state.shot.showText = !state.shot.showText
      if (state.shot.showText) showPreview()
      render()
    },
    preview: showPreview,
    done: () => closeLayer(previewLayer),
  }

  function showPreview(): void {
    if (!state.preview) {
      state.preview = true
      preview.hidden = false
      openLayer(previewLayer)
    }
    render()
    document.getElementById('fbPreviewDone')?.focus()
  }

  function takeKey(event: KeyboardEvent): boolean {
    const { key, shiftKey } = event
    const isCommand = event.metaKey || event.ctrlKey
    if (key === 'Escape' && state.menu && !state.preview) {
      event.preventDefault()
      state.menu = false
      render()
      byId('fbMore').focus()
      return true
    }
    const isInside = [pop, preview].some((el) => el.contains(event.target as Node))
    if (key === 'Escape' || !isInside) return false
    const wish =
      isCommand && key === 'Enter'
        ? () => (state.mode === 'signin' ? ACTIONS.signin!() : void send())
        : isCommand && shiftKey
          ? { s: ACTIONS.shot, h: ACTIONS.text }[key.toLowerCase()]
          : undefined
    if (wish) {
      event.preventDefault()
      wish()
      return true
    }
    const kinds = [...pop.querySelectorAll<HTMLElement>('[data-fb-kind]')]
    const at = kinds.indexOf(event.target as HTMLElement)
    const step = { ArrowRight: 1, ArrowLeft: -1 }[key]
    if (at >= 0 && step) {
      event.preventDefault()
      const next = kinds[(at + step + kinds.length) % kinds.length]!
      for (const kind of kinds) kind.tabIndex = kind === next ? 0 : -1
      next.focus()
      return true
    }
    // Nothing else of the page hears what is typed here, but for the popover's own shortcut.
    return !(event.altKey && isCommand)
  }

  on('click', '#feedbackBtn', () => (isShown ? close() : void open('button')))
  on('click', '#fbMore', () => {
    state.menu = !state.menu
    render()
  })
  // A press beside the menu closes it.
  on('click', '#feedbackPop', () => {
    if (!state.menu) return
    state.menu = false
    render()
  })
  on('click', '[data-fb]', ({ dataset }) => ACTIONS[dataset.fb!]!())
  on('click', '#feedbackPreview', (_, { target }) => {
    if (target === preview) closeLayer(previewLayer)
  })
  on('click', '[data-fb-kind]', ({ dataset }) => {
    const kind = dataset.fbKind as FeedbackKind
    Object.assign(state, { kind: state.kind === kind ? null : kind, menu: false })
    keepDraft()
    render()
  })
  on('change', '#fbContact', (box) => {
    state.contact = (box as HTMLInputElement).checked
    writeJson(CONTACT, state.contact)
  })
  on('submit', '#feedbackForm', (_, event) => {
    event.preventDefault()
    void send()
  })
  on('input', '#fbText', () => {
    const { text: before, wasCut } = state
    state.text = note().value
    if (state.text.length < MAX_FEEDBACK) state.wasCut = false
    keepDraft()
    const isOther =
      (before.trim() === '') !== (state.text.trim() === '') ||
      counter(before.length, wasCut) !== counter(state.text.length, state.wasCut)
    if (isOther) render()
  })
  on('paste', '#fbText', (_, event) => {
    const { value, selectionStart, selectionEnd } = note()
    const pasted = (event as ClipboardEvent).clipboardData?.getData('text') ?? ''
    if (value.length - (selectionEnd - selectionStart) + pasted.length <= MAX_FEEDBACK) return
    setTimeout(() => {
      state.wasCut = true
      render()
    })
  })
  addEventListener('quillmap:feedback', (event) => {
    const from = (event as CustomEvent<string>).detail || 'menu'
    if (from === 'shortcut' && isShown) close()
    else void open(from)
  })
  for (const change of ['online', 'offline', 'resize']) addEventListener(change, render)
  drawButton()

  const hinted = flag(HINT, false)
  return {
    toggle: (from) => (isShown ? close() : void open(from)),
    open: (from) => void open(from),
    isOpen: () => isOpen(layer),
    hint() {
      if (hinted.on) return
      hinted.on = true
      setTimeout(() => toast("You're on the Quillo beta · Send feedback with ⌥⌘F"), HINT_MS)
    },
  }
}

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** Gives what puts the focus back where it is now, with what is selected there. */
function rememberFocus(): () => void {
  const el = document.activeElement as HTMLElement | null
  if (!el || el === document.body) return () => {}
  const isField = el instanceof HTMLTextAreaElement || el instanceof HTMLInputElement
  const [start, end] = isField ? [el.selectionStart, el.selectionEnd] : []
  const selection = getSelection()
  const range =
    !isField && el.isContentEditable && selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined
  return () => {
    if (!el.isConnected) return
    el.focus({ preventScroll: true })
    if (isField && start != null) el.setSelectionRange(start, end!)
    if (range) {
      selection!.removeAllRanges()
      selection!.addRange(range)
    }
  }
}
