import { expect, test } from 'vitest'
import { launchdPlist, systemdUnit } from './service-files.ts'

const definition = {
  command: ['/opt/node', '/apps/R&D <1>/quillmap.js', 'up', '--port', '4317'],
  env: { PATH: '/usr/bin', QUILLMAP_SERVICE: '1' },
  folder: '/home/ada',
  log: '/home/ada/.quillmap/server.log',
}

test('creates the property list for launchd', () => {
  expect(launchdPlist('com.example.quillmap', definition)).toBe(`<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>Label</key><string>com.example.quillmap</string>
  <key>ProgramArguments</key><array><string>/opt/node</string><string>/apps/R&amp;D &lt;1&gt;/quillmap.js</string><string>up</string><string>--port</string><string>4317</string></array>
  <key>EnvironmentVariables</key><dict><key>PATH</key><string>/usr/bin</string><key>QUILLMAP_SERVICE</key><string>1</string></dict>
  <key>WorkingDirectory</key><string>/home/ada</string>
  <key>RunAtLoad</key><true/>
  <key>KeepAlive</key><dict><key>SuccessfulExit</key><false/></dict>
  <key>ThrottleInterval</key><integer>10</integer>
  <key>AbandonProcessGroup</key><true/>
  <key>StandardOutPath</key><string>/home/ada/.quillmap/server.log</string>
  <key>StandardErrorPath</key><string>/home/ada/.quillmap/server.log</string>
</dict>
</plist>
`)
})

test('creates the unit file for systemd', () => {
  const odd = {
    command: ['/opt/100%/my "node"', '/apps/$1/quillmap.js'],
    env: { PATH: 'C:\\bin:/50%' },
    folder: '/home/a b%',
    log: '/log%',
  }
  expect(systemdUnit(odd).split('\n')).toEqual(
    expect.arrayContaining([
      'ExecStart="/opt/100%%/my \\"node\\"" /apps/$$1/quillmap.js',
      'Environment="PATH=C:\\\\bin:/50%%"',
      'WorkingDirectory=/home/a b%%',
      'StandardOutput=append:/log%%',
    ]),
  )
  expect(systemdUnit(definition)).toBe(`[Unit]
Description=Quillo
After=default.target

[Service]
ExecStart=/opt/node "/apps/R&D <1>/quillmap.js" up --port 4317
Environment="PATH=/usr/bin"
Environment="QUILLMAP_SERVICE=1"
WorkingDirectory=/home/ada
KillMode=process
Restart=on-failure
RestartSec=10
StandardOutput=append:/home/ada/.quillmap/server.log
StandardError=append:/home/ada/.quillmap/server.log

[Install]
WantedBy=default.target
`)
})
