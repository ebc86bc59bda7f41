import { home } from '../../base/state/home.ts'

/** Tells with which set of flags a browser was started. A new set gets a new number: upkeep then replaces the old browser. */
export const MARKER = '--quillmap-launch=4'

const ON_MACOS = ['--enable-gpu', '--use-angle=metal', '--ignore-gpu-blocklist']

/** The browser's own profile. What agents and reviewers sign in to stays there. */
export const profileDir = (): string => home('browser-data')

/** But for how it is debugged: whoever starts it sees to that. */
export function launchArguments(platform = process.platform): string[] {
  return [
    `--user-data-dir=${profileDir()}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--window-size=1280,800',
    // For a sharp live view.
    '--force-device-scale-factor=2',
    ...(platform === 'darwin' ? ON_MACOS : []),
    // The system's keychain would ask the person for their password.
    '--use-mock-keychain',
    '--password-store=basic',
    MARKER,
    'about:blank',
  ]
}
