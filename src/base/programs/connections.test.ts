import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { playProgram } from '../../../test/support/programs.ts'
import { scratchFolder } from '../../../test/support/scratch.ts'
import { callerProcess, callerUser, holdersIn, listeningProcess, socketsIn, workingFolder } from './connections.ts'

test('finds the process behind a connection or a port, with IPv4 and IPv6 addresses', async () => {
  const server = createServer().listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const cwd = scratchFolder()
  const script = `
    const net = require('node:net')
    const served = net.createServer().listen(0, '::', () => console.log(served.address().port))
    for (const host of ['127.0.0.1', '::ffff:127.0.0.1']) net.connect(${port}, host)`
  const program = spawn(process.execPath, ['-e', script], { cwd, stdio: ['ignore', 'pipe', 'inherit'] })
  onTestFinished(() => void program.kill())

  const callers: Socket[] = []
  while (callers.length < 2) callers.push((await once(server, 'connection'))[0] as Socket)
  for (const caller of callers) {
    expect([await callerProcess(caller), await callerUser(caller)]).toEqual([program.pid, process.getuid?.()])
  }
  expect(await workingFolder(program.pid!)).toBe(cwd)
  const [served] = await once(program.stdout, 'data')
  expect(await listeningProcess(Number(served))).toBe(program.pid)
  expect(await listeningProcess(port)).toBeUndefined()
})

test('runs lsof once for connections that were opened together, and then only for the same process', async () => {
  const { platform } = process
  Object.defineProperty(process, 'platform', { value: 'freebsd' })
  onTestFinished(() => void Object.defineProperty(process, 'platform', { value: platform }))
  const runs = playProgram(
    'lsof',
    `console.log('p71\\nu1000')
    for (const port of [50001, 50002, 50003]) console.log('n127.0.0.1:' + port + '->127.0.0.1:4317')`,
  )
  const user = (remotePort: number) => {
    const address = '127.0.0.1'
    return callerUser({ localAddress: address, localPort: 4317, remoteAddress: address, remotePort })
  }
  expect(await Promise.all([50001, 50002, 50003].map(user))).toEqual([1000, 1000, 1000])
  expect(await user(50002)).toBe(1000)
  const all = ['-nP', '-iTCP:4317', '-sTCP:ESTABLISHED', '-Fpun']
  expect(runs().map(({ args }) => args)).toEqual([all, ['-nP', '-a', '-p', '71', ...all.slice(1)]])
  expect(await user(50004)).toBeUndefined()
})

test('parses the socket tables of Linux in both byte orders', () => {
  const row = (local: string, remote: string, state: string, inode: number) =>
    `   0: ${local} ${remote} ${state} 00000000:00000000 00:00000000 00000000  1000        0 ${inode} 1 0 20 0 0 10 -1`
  const title = '  sl  local_address rem_address   st tx_queue rx_queue tr tm->when retrnsmt   uid  timeout inode'
  const known = { user: 1000, inode: '7', isListening: false }
  const read = (isLittle: boolean, ...rows: string[]) => socketsIn([title, ...rows, ''].join('\n'), isLittle)
  // The second row is a closed connection, which Linux lists as root's.
  expect(read(true, row('0100007F:10DD', '0200007F:C350', '01', 7), row('0100007F:10DE', '0:0', '06', 0))).toEqual([
    { ...known, local: '127.0.0.1:4317', remote: '127.0.0.2:50000' },
  ])
  expect(read(false, row('7F000001:10DD', '00000000:0000', '0A', 7))).toEqual([
    { ...known, local: '127.0.0.1:4317', remote: '0.0.0.0:0', isListening: true },
  ])
  const mapped = '0000000000000000FFFF00000100007F:10DD'
  expect(read(true, row(mapped, '00000000000000000000000001000000:C350', '01', 7))).toEqual([
    { ...known, local: '127.0.0.1:4317', remote: '::1:50000' },
  ])
})

test('parses the output of lsof', () => {
  const output = 'p12\nu501\nf21\nn127.0.0.1:50000->127.0.0.1:4317\nf22\nn*:3000\np13\nu0\nf3\nn[::1]:1->[::1]:2\n'
  expect(holdersIn(output)).toEqual([
    { process: 12, user: 501, name: '127.0.0.1:50000->127.0.0.1:4317' },
    { process: 12, user: 501, name: '*:3000' },
    { process: 13, user: 0, name: '::1:1->::1:2' },
  ])
})
