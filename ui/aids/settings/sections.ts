import { OFFERED_EDITORS } from '../../../common/editors.ts'
import type { AppInfo, DesktopBridge } from '../../../common/records/desktop.ts'
import type { SetupInfo, SetupRepo } from '../../../common/records/setup.ts'
import type { UpdateState } from '../../../common/records/updates.ts'
import { browserState } from '../../core/engine/browser-info.ts'
import { type shortcuts as allShortcuts, shortcuts } from '../../core/shortcuts.ts'
import { pageState, type Theme, themeState } from '../../core/state/state.ts'
import { updateStatusLine } from '../../core/update-line.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { dashedRing, productMark } from '../../kit/pieces/icons.ts'
import { keysHtml, keysText } from '../../kit/pieces/keys.ts'
import { plural } from '../../kit/pieces/text.ts'
import { aiPaneHtml, aiTabsHtml } from '../ai-source/ai-panes.ts'
import { aiView } from '../ai-source/ai-source.ts'
import { agentRowHtml, browserStatusRowHtml } from '../setup/agents/agent-rows.ts'

export interface SettingsView {
  info: SetupInfo | undefined
  desktop: DesktopBridge | undefined
  app: AppInfo | undefined
  update: UpdateState | undefined
  /** Folder of the project whose removal has to be confirmed. */
  confirm: string | undefined
}

export type SettingsSection = 'general' | 'projects' | 'agents' | 'ai' | 'shortcuts' | 'about'

type Shortcut = (typeof allShortcuts)[number] & { context?: string; hidden?: boolean }

/** In display order. */
export const settingsSections: { id: SettingsSection; title: string; content: (view: SettingsView) => Html }[] = [
  { id: 'general', title: 'General', content: generalHtml },
  { id: 'projects', title: 'Projects', content: projectsHtml },
  { id: 'agents', title: 'Agents', content: agentsHtml },
  { id: 'ai', title: 'AI summaries', content: aiHtml },
  { id: 'shortcuts', title: 'Shortcuts', content: shortcutsHtml },
  { id: 'about', title: 'About', content: aboutHtml },
]

function rowHtml(label: string, text: string | Html | undefined, control: Html | undefined): Html {
  return html`<div class="setrow"><div><span>${label}</span>${text && html`<small>${text}</small>`}</div>${control}</div>`
}

/** The switch is disabled while its value is unknown. */
function switchHtml(name: string, label: string, on: boolean | undefined): Html {
  return html`<button role="switch" class="switch" data-switch="${name}" aria-label="${label}" aria-checked="${String(on ?? false)}" disabled="${on === undefined && ''}"></button>`
}

function segmentsHtml<T extends string>(
  name: string,
  label: string,
  choices: readonly (readonly [T, string])[],
  chosen: T,
  disabled = false,
): Html {
  return html`<div class="segs" role="radiogroup" aria-label="${label}">${choices.map(
    ([value, text]) =>
      html`<button role="radio" class="segbtn" data-seg="${name} ${value}" aria-checked="${String(value === chosen)}" disabled="${disabled && ''}">${text}</button>`,
  )}</div>`
}

interface SwitchRow {
  name: string
  label: string
  text: string
  /** Only shown in the desktop app. */
  inApp?: true
  value: (view: SettingsView) => boolean | undefined
}

const APP_ROWS: SwitchRow[] = [
  {
    name: 'openAtLogin',
    label: 'Open at login',
    text: 'Start Quillo when you log in.',
    inApp: true,
    value: ({ app }) => app && app.openAtLogin === true,
  },
  {
    name: 'keepRunning',
    label: 'Keep running in the menu bar',
    text: 'Closing the window keeps Quillo watching your agents.',
    inApp: true,
    value: ({ app }) => app && app.keepRunning !== false,
  },
]

const PREF_ROWS: SwitchRow[] = [
  {
    name: 'notifications',
    label: 'Notify when an agent is waiting for you',
    text: 'A notification when an agent finishes and the change needs you.',
    value: ({ info }) => info?.prefs.notifications,
  },
  {
    name: 'badge',
    label: 'Dock badge',
    text: 'How many changes are waiting for you.',
    inApp: true,
    value: ({ info }) => info?.prefs.badge,
  },
  {
    name: 'usage',
    label: 'Share usage data',
    text: 'Which features you use. Never your code or file names.',
    value: ({ info }) => info?.prefs.usage,
  },
]

const THEMES: [Theme, string][] = [
  ['system', 'System'],
  ['dark', 'Dark'],
  ['light', 'Light'],
]

function generalHtml(view: SettingsView): Html {
  const rows = (list: SwitchRow[]) =>
    list
      .filter(({ inApp }) => !inApp || view.desktop)
      .map(({ name, label, text, value }) => rowHtml(label, text, switchHtml(name, label, value(view))))
  const theme = rowHtml('Theme', undefined, segmentsHtml('theme', 'Theme', THEMES, themeState.theme))
  return html`${rows(APP_ROWS)}${theme}${rows(PREF_ROWS)}`
}

function projectsHtml({ info, confirm }: SettingsView): Html {
  return html`${info?.repos.map((repo) => (repo.path === confirm ? confirmHtml(repo) : projectHtml(repo)))}
    <div class="setrow"><small class="wide">Removing a project only stops watching it; no files are touched.</small><button id="settingsAdd" class="btn">Add project…</button></div>`
}

function projectHtml({ path, name, worktrees }: SetupRepo): Html {
  const place = html`<code>${path}</code>${worktrees > 0 && ` · ${plural(worktrees, 'worktree')}`}`
  return rowHtml(
    name,
    place,
    html`<div class="acts"><button class="btn" data-rescan="${path}" aria-label="Rescan ${name}">Rescan</button><button class="btn" data-remove="${path}" aria-label="Remove ${name}">Remove</button></div>`,
  )
}

function confirmHtml({ path, name }: SetupRepo): Html {
  return html`<div class="setrow confirm" role="group" aria-label="Remove ${name}"><div><span>Remove ${name}?</span><small>Quillo stops watching it. Your files stay as they are.</small></div><div class="acts"><button id="removeCancel" class="btn">Cancel</button><button id="removeYes" class="btn danger" data-yes="${path}">Remove</button></div></div>`
}

const EDITOR_CHOICES = [
  ['auto', 'Auto'],
  ...OFFERED_EDITORS.map(({ command, name }) => [command, name] as const),
  ['system', 'System default'],
] as const

function agentsHtml({ info }: SettingsView): Html {
  const rows = info
    ? html`${info.agents.map(agentRowHtml)}${browserStatusRowHtml(browserState.info)}`
    : html`<p class="waits" role="status">${dashedRing(true)}Looking for agents…</p>`
  const label = 'Editor for "Open in editor"'
  return html`${rows}${rowHtml(
    label,
    undefined,
    html`<select id="settingsEditor" class="field" aria-label="${label}" disabled="${!info && ''}">${EDITOR_CHOICES.map(
      ([value, name]) =>
        html`<option value="${value}" selected="${value === (info?.prefs.editor ?? 'auto') && ''}">${name}</option>`,
    )}</select>`,
  )}`
}

function aiHtml({ info }: SettingsView): Html {
  const on = info?.aiOn !== false
  const text = on ? 'Summaries, walkthroughs, Explain and Why?' : 'Off. Nothing is sent to any AI model.'
  const main = rowHtml('Quillo AI', text, switchHtml('ai', 'Quillo AI', info?.aiOn))
  if (!on) return html`${main}<p class="fine">The map, checks and issues work the same without it.</p>`
  const { openId } = pageState
  const canRegenerate = Boolean(info?.hosted || info?.local) && openId !== null && openId !== 'atlas'
  const view = aiView()
  return html`${main}${aiTabsHtml(view)}${aiPaneHtml(view)}${rowHtml(
    'Regenerate summaries',
    keysText('Rewrites the ones that are out of date. Hold ⌥ to rewrite all.'),
    html`<button id="regenerate" class="btn" disabled="${!canRegenerate && ''}">Regenerate</button>`,
  )}`
}

function shortcutsHtml(): Html {
  const rows = (shortcuts as readonly Shortcut[]).filter(
    ({ id, hidden }) => !hidden && (id !== 'feedback' || pageState.feedback),
  )
  return html`<dl class="setkeys">${rows.map(
    ({ keys, label, context }) =>
      html`<div class="setkey"><dt>${keysHtml(keys)}</dt><dd>${label}${context && html` <small>${keysText(context)}</small>`}</dd></div>`,
  )}</dl>`
}

const BUSY: readonly UpdateState['phase'][] = ['disabled', 'checking', 'downloading', 'verifying']
const CHANNELS = [
  ['stable', 'Stable'],
  ['beta', 'Beta'],
] as const

function aboutHtml({ info, desktop, app, update }: SettingsView): Html {
  const button = (id: string, label: string, more: { off?: boolean; primary?: boolean } = {}) =>
    html`<button id="${id}" class="btn${more.primary && ' primary'}" disabled="${more.off && ''}">${label}</button>`
  const home = (info?.home ?? '~/.quillmap').replace(/^\/Users\/[^/]+/, '~')
  return html`<p class="setmark">${productMark(20, 'still')}<b>Quillo</b></p>
    ${rowHtml('Version', undefined, html`<code>${app?.version ?? 'dev'}</code>`)}
    ${pageState.feedback && rowHtml('Feedback', keysText('⌥⌘F from anywhere.'), button('settingsFeedback', 'Send…'))}
    ${
      update &&
      html`${rowHtml(
        'Updates',
        updateStatusLine(update),
        update.phase === 'ready'
          ? button('updateRestart', 'Restart and Update', { primary: true })
          : button('updateCheck', 'Check now', { off: BUSY.includes(update.phase) }),
      )}${rowHtml(
        'Update channel',
        'Beta gets fixes first, sometimes several a day.',
        segmentsHtml('channel', 'Update channel', CHANNELS, update.channel, update.phase === 'disabled'),
      )}`
    }
    ${
      desktop?.diagnostics &&
      rowHtml(
        'Diagnostics',
        'Save recent logs to send when something goes wrong. No code or comments.',
        button('settingsDiagnostics', 'Save…'),
      )
    }
    ${desktop?.reveal && rowHtml('Logs', undefined, button('revealLogs', 'Reveal', { off: !app }))}
    ${rowHtml('Data folder', html`<code>${home}</code>`, desktop?.reveal && button('revealHome', 'Reveal', { off: !info }))}`
}
