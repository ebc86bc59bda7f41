import { home } from '../../base/state/home.ts'

/** Raise the number when the flags below change, so that running browsers with the old ones are replaced. */
export const MARKER = '--quillmap-launch=4'

const ON_MACOS = ['--enable-gpu', '--use-angle=metal', '--ignore-gpu-blocklist']

/** The browser's own profile. It keeps the sign-ins of agents and users. */
export const profileDir = (): string => home('browser-data')

/** Without the flags for debugging, which the caller adds. */
export function launchArguments(platform = process.platform): string[] {
  return [
    `--user-data-dir=${profileDir()}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--window-size=1280,800',
    // For a sharp live view.
    '--force-device-scale-factor=2',
    ...(platform === 'darwin' ? ON_MACOS : []),
    // The system's keychain would ask the user for their password.
    '--use-mock-keychain',
    '--password-store=basic',
    MARKER,
    'about:blank',
  ]
}
