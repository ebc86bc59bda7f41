import { toggleStripFold } from '../../../aids/story/strip.ts'
import { changeOpen } from '../../../core/change/changes.ts'
import { shortcutKeys } from '../../../core/shortcuts.ts'
import { aidsState } from '../../../core/state/aids-state.ts'
import { changedOnly, minimapOn, wideMode } from '../../../core/state/review-state.ts'
import { pageState, type Theme, themeState } from '../../../core/state/state.ts'
import { setTheme } from '../../../core/theme.ts'
import { capitalize } from '../../../kit/pieces/text.ts'
import { toast } from '../../../kit/toast.ts'
import { mapControls } from '../../../review/map/drawing/view.tsx'
import { toggleMinimap } from '../../../review/map/tools.ts'
import { toggleWide } from '../../../review/map/wide.ts'
import { toggleChangedOnly } from '../../../shell/files/start.ts'
import { layoutPrefs } from '../../../shell/layout/prefs.ts'
import { togglePanel, toggleSidebar } from '../../../shell/layout/start.ts'
import { mapShown } from '../../../shell/open/map-shown.ts'
import type { Command } from './command.ts'

export function viewCommands(): Command[] {
  const open = changeOpen()
  const { navCollapsed, sideCollapsed } = layoutPrefs
  const hasUnchanged = () => pageState.analysis!.nodes.some((node) => node.type === 'file' && node.status === 'context')
  return [
    {
      id: 'wide',
      label: wideMode.on ? 'Exit full screen' : 'Full screen',
      key: shortcutKeys('wide'),
      when: open,
      run: () => toggleWide(),
    },
    {
      id: 'sidebar',
      label: navCollapsed ? 'Show sidebar' : 'Hide sidebar',
      key: shortcutKeys('sidebar'),
      run: toggleSidebar,
    },
    {
      id: 'panel',
      label: sideCollapsed ? 'Show panel' : 'Hide panel',
      key: shortcutKeys('panelToggle'),
      when: open,
      run: togglePanel,
    },
    {
      id: 'changedOnly',
      label: changedOnly.on ? 'Show unchanged files on the map' : 'Changed files only, in the map',
      key: shortcutKeys('pass'),
      when: open && hasUnchanged(),
      run: () => toggleChangedOnly(),
    },
    {
      id: 'minimap',
      label: minimapOn.on ? 'Hide minimap' : 'Show minimap',
      key: shortcutKeys('minimap'),
      when: mapShown(),
      run: () => toggleMinimap(),
    },
    {
      id: 'fit',
      label: 'Fit the map',
      key: shortcutKeys('fit'),
      when: mapShown(),
      run: () => mapControls.fit(),
    },
    {
      id: 'reset',
      label: 'Reset map layout',
      when: mapShown(),
      run() {
        mapControls.resetLayout()
        toast('Layout reset')
      },
    },
    {
      id: 'strip',
      label: aidsState.stripCollapsed ? 'Expand the strip' : 'Collapse the strip',
      key: shortcutKeys('fold'),
      when: open,
      run: () => toggleStripFold(),
    },
    ...(['system', 'dark', 'light'] satisfies Theme[]).map((theme) => ({
      id: `theme-${theme}`,
      label: `Theme: ${capitalize(theme)}`,
      keywords: 'appearance color',
      when: themeState.theme !== theme,
      run: () => setTheme(theme),
    })),
  ]
}
