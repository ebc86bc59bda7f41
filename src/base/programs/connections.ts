import { readdir, readFile, readlink } from 'node:fs/promises'
import { type Socket, SocketAddress } from 'node:net'
import { endianness } from 'node:os'
import { join } from 'node:path'
import { serialize } from '../serialize.ts'
import { runProgram } from './programs.ts'

// Linux has tables of all connections that everyone can read. On other systems, `lsof` only finds the user's own
// processes.

/** The `socket` of a request or a client. */
export type Connection = Pick<Socket, 'localAddress' | 'localPort' | 'remoteAddress' | 'remotePort'>

export interface TcpSocket {
  /** "127.0.0.1:4317" */
  local: string
  remote: string
  isListening: boolean
  /** User id. */
  user: number
  /** Identifies the socket in `/proc/<pid>/fd`. */
  inode: string
}

interface Holder {
  process: number
  user: number
  /** "127.0.0.1:4317->127.0.0.1:50000", or "*:4317" for a listening socket. */
  name: string
}

const TIMEOUT_MS = 5000
const LISTENING = '0A'

/** Ids of the processes last found listening, by port. */
const listeners = new Map<number, number>()
/** Ids of the processes that were last found to have connected to our ports, by port. */
const lastCallers = new Map<number, number>()
/** Runs of `lsof` that haven't started yet, by port and process. */
const plannedRuns = new Map<string, Promise<Holder[]>>()

/** Returns the id of the user at the other end; undefined if it isn't found. */
export async function callerUser(connection: Connection): Promise<number | undefined> {
  if (process.platform === 'linux') return (await callerSocket(connection))?.user
  return (await callers(connection))[0]?.user
}

/** Returns the id of the process at the other end; undefined if it isn't found or is our own. */
export async function callerProcess(connection: Connection): Promise<number | undefined> {
  if (process.platform !== 'linux') return other(await callers(connection))
  const socket = await callerSocket(connection)
  return socket && processWith([socket])
}

/** Returns a process id; undefined if no process is found except our own. */
export async function listeningProcess(port: number): Promise<number | undefined> {
  if (process.platform !== 'linux') return other(await holders(port, 'LISTEN'))
  const pid = await processWith(await listeningSockets(port), listeners.get(port))
  if (pid === undefined) listeners.delete(port)
  else listeners.set(port, pid)
  return pid
}

/** Returns user ids. On systems other than Linux, this only finds the current user. */
export async function listeningUsers(port: number): Promise<number[]> {
  const listening = process.platform === 'linux' ? await listeningSockets(port) : await holders(port, 'LISTEN')
  return listening.map(({ user }) => user)
}

/** Returns undefined if the folder can't be read. */
export async function workingFolder(pid: number): Promise<string | undefined> {
  if (process.platform === 'linux') return readlink(`/proc/${pid}/cwd`).catch(() => undefined)
  const { stdout } = await lsof(['-a', '-p', String(pid), '-d', 'cwd', '-Fn'])
  return /^n(.+)/m.exec(stdout)?.[1]
}

async function callerSocket(connection: Connection): Promise<TcpSocket | undefined> {
  const { local, remote } = seenFromThere(connection)
  const look = async () => (await sockets()).find((socket) => socket.local === local && socket.remote === remote)
  // The kernel returns the table in pieces, and may skip a socket while others open and close.
  return (await look()) ?? look()
}

async function callers(connection: Connection): Promise<Holder[]> {
  const { local, remote } = seenFromThere(connection)
  const port = connection.localPort ?? 0
  const find = async (pid?: number) =>
    (await connectedTo(port, pid)).filter(({ name }) => name === `${local}->${remote}`)
  // Most connections are from the same browser, and `lsof` is much faster for one process than for all.
  const likely = lastCallers.get(port)
  const found = likely === undefined ? [] : await find(likely)
  if (found.length > 0) return found
  const all = await find()
  if (all[0]) lastCallers.set(port, all[0].process)
  return all
}

/** Callers share a run of `lsof` that hasn't started yet. One that is running may miss their connections. */
function connectedTo(port: number, pid?: number): Promise<Holder[]> {
  const name = `${port} ${pid}`
  const planned = plannedRuns.get(name)
  if (planned) return planned
  const run = serialize(`lsof ${name}`, () => {
    plannedRuns.delete(name)
    return holders(port, 'ESTABLISHED', pid)
  })
  plannedRuns.set(name, run)
  return run
}

// Compares addresses, too: the same port may be in use on another address of this machine.
function seenFromThere({ localAddress = '', localPort, remoteAddress = '', remotePort }: Connection) {
  return { local: `${plain(remoteAddress)}:${remotePort}`, remote: `${plain(localAddress)}:${localPort}` }
}

async function listeningSockets(port: number): Promise<TcpSocket[]> {
  const end = `:${port}`
  return (await sockets()).filter(({ isListening, local }) => isListening && local.endsWith(end))
}

async function sockets(): Promise<TcpSocket[]> {
  // `tcp6` also lists IPv4 connections that were made through IPv6 sockets.
  const tables = ['/proc/net/tcp', '/proc/net/tcp6'].map((file) => readFile(file, 'latin1').catch(() => ''))
  return (await Promise.all(tables)).flatMap((table) => socketsIn(table))
}

/** Skips closed connections, which have no inode. */
export function socketsIn(table: string, isLittle = endianness() === 'LE'): TcpSocket[] {
  return table
    .split('\n')
    .slice(1)
    .map((line) => line.trim().split(/\s+/))
    .filter(([, , , , , , , , , inode = '0']) => inode !== '0')
    .map(([, local = '', remote = '', state, , , , user, , inode = '']) => ({
      local: decode(local, isLittle),
      remote: decode(remote, isLittle),
      isListening: state === LISTENING,
      user: Number(user),
      inode,
    }))
}

/** Parses an end like "0100007F:10DD". The address consists of words in the machine's byte order. */
function decode(end: string, isLittle: boolean): string {
  const [hex = '', port = ''] = end.split(':')
  const words = hex.match(/.{8}/g) ?? []
  const bytes = words.flatMap((word) => {
    const inOrder = word.match(/../g) ?? []
    return isLittle ? inOrder.reverse() : inOrder
  })
  const address = bytes.length === 4 ? bytes.map((byte) => Number.parseInt(byte, 16)).join('.') : ipv6(bytes)
  return `${address}:${Number.parseInt(port, 16)}`
}

function ipv6(bytes: readonly string[]): string {
  const groups = bytes.join('').match(/.{4}/g) ?? []
  return plain(new SocketAddress({ family: 'ipv6', address: groups.join(':') }).address)
}

const plain = (address: string) => address.replace(/^::ffff:(?=[\d.]+$)/, '')

/** Never returns our own process. Checks `likely` first, because searching all processes is slow. */
async function processWith(wanted: readonly TcpSocket[], likely?: number): Promise<number | undefined> {
  if (wanted.length === 0) return undefined
  const names = new Set(wanted.map(({ inode }) => `socket:[${inode}]`))
  if (likely !== undefined && (await holds(likely, names))) return likely
  const pids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name)).map(Number)
  for (const pid of pids) if (pid !== process.pid && (await holds(pid, names))) return pid
  return undefined
}

async function holds(pid: number, names: ReadonlySet<string>): Promise<boolean> {
  const folder = `/proc/${pid}/fd`
  // Other users' processes can't be read, and any process may have ended.
  const files = await readdir(folder).catch(() => [])
  const targets = await Promise.all(files.map((file) => readlink(join(folder, file)).catch(() => '')))
  return targets.some((target) => names.has(target))
}

async function holders(port: number, state: 'ESTABLISHED' | 'LISTEN', pid?: number): Promise<Holder[]> {
  const ofProcess = pid === undefined ? [] : ['-a', '-p', String(pid)]
  return holdersIn((await lsof(['-nP', ...ofProcess, `-iTCP:${port}`, `-sTCP:${state}`, '-Fpun'])).stdout)
}

/** Parses the output of `lsof -Fpun`. */
export function holdersIn(output: string): Holder[] {
  const found: Holder[] = []
  let [pid, user] = [0, 0]
  for (const line of output.split('\n')) {
    const value = line.slice(1)
    if (line[0] === 'p') pid = Number(value)
    if (line[0] === 'u') user = Number(value)
    if (line[0] === 'n') found.push({ process: pid, user, name: value.replaceAll(/\[(?:::ffff:)?([^\]]+)\]/g, '$1') })
  }
  return found
}

const other = (known: readonly Holder[]) => known.find((holder) => holder.process !== process.pid)?.process

/** Fails if nothing is found, so callers only use the output. */
const lsof = (args: readonly string[]) =>
  runProgram(process.platform === 'darwin' ? '/usr/sbin/lsof' : 'lsof', args, { timeoutMs: TIMEOUT_MS })
