export interface ServiceDefinition {
  /** The program and its arguments. */
  command: readonly string[]
  env: Readonly<Record<string, string>>
  folder: string
  log: string
}

export function launchdPlist(label: string, { command, env, folder, log }: ServiceDefinition): string {
  const entries = {
    Label: string(label),
    ProgramArguments: `<array>${command.map(string).join('')}</array>`,
    EnvironmentVariables: dict(Object.entries(env).map(([name, value]) => key(name) + string(value))),
    WorkingDirectory: string(folder),
    RunAtLoad: '<true/>',
    KeepAlive: dict([`${key('SuccessfulExit')}<false/>`]),
    ThrottleInterval: '<integer>10</integer>',
    // Agents that the engine has started may continue after it ends.
    AbandonProcessGroup: '<true/>',
    StandardOutPath: string(log),
    StandardErrorPath: string(log),
  }
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
${Object.entries(entries)
  .map(([name, value]) => `  ${key(name)}${value}`)
  .join('\n')}
</dict>
</plist>
`
}

export function systemdUnit({ command, env, folder, log }: ServiceDefinition): string {
  return `[Unit]
Description=Quillo
After=default.target

[Service]
ExecStart=${command.map(unitWord).join(' ')}
${Object.entries(env)
  .map(([name, value]) => `Environment="${quotedInUnit(`${name}=${value}`)}"`)
  .join('\n')}
WorkingDirectory=${plainInUnit(folder)}
KillMode=process
Restart=on-failure
RestartSec=10
StandardOutput=append:${plainInUnit(log)}
StandardError=append:${plainInUnit(log)}

[Install]
WantedBy=default.target
`
}

/** `%` starts a placeholder in every value of a unit file. */
const plainInUnit = (text: string) => text.replaceAll('%', '%%')
const quotedInUnit = (text: string) => plainInUnit(text).replace(/["\\]/g, '\\$&').replaceAll('\n', '\\n')

/** Escapes a word of a command. `$` starts a variable only in arguments, not in the program's path. */
function unitWord(word: string, nth: number): string {
  const text = quotedInUnit(nth === 0 ? word : word.replaceAll('$', '$$$$'))
  return /[\s"'\\;]/.test(word) ? `"${text}"` : text
}

const escaped = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
const key = (name: string) => `<key>${escaped(name)}</key>`
const string = (text: string) => `<string>${escaped(text)}</string>`
const dict = (entries: readonly string[]) => `<dict>${entries.join('')}</dict>`
