/** What a service manager is told of the background service. */
export interface ServiceDefinition {
  /** The program and its arguments. */
  command: readonly string[]
  env: Readonly<Record<string, string>>
  /** The person's home folder. */
  folder: string
  log: string
}

/** The property list of a launchd agent. */
export function launchdPlist(label: string, { command, env, folder, log }: ServiceDefinition): string {
  const entries = {
    Label: string(label),
    ProgramArguments: `<array>${command.map(string).join('')}</array>`,
    EnvironmentVariables: dict(Object.entries(env).map(([name, value]) => key(name) + string(value))),
    WorkingDirectory: string(folder),
    RunAtLoad: '<true/>',
    KeepAlive: dict([`${key('SuccessfulExit')}<false/>`]),
    ThrottleInterval: '<integer>10</integer>',
    // What agents have begun for us they also finish without us.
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

/** The unit file of a systemd user service. */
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

/** A percent sign stands for something in every value of a unit file. */
const plainInUnit = (text: string) => text.replaceAll('%', '%%')
const quotedInUnit = (text: string) => plainInUnit(text).replace(/["\\]/g, '\\$&').replaceAll('\n', '\\n')

/** One word of a command. In its arguments, and only there, a dollar sign names a variable. */
function unitWord(word: string, nth: number): string {
  const text = quotedInUnit(nth === 0 ? word : word.replaceAll('$', '$$$$'))
  return /[\s"'\\;]/.test(word) ? `"${text}"` : text
}

const escaped = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
const key = (name: string) => `<key>${escaped(name)}</key>`
const string = (text: string) => `<string>${escaped(text)}</string>`
const dict = (entries: readonly string[]) => `<dict>${entries.join('')}</dict>`
