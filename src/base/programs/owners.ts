import { connect } from 'node:net'
import { type Connection, callerUser, listeningUsers } from './connections.ts'

// All users of a machine can connect to its local ports.

/** Connections of this user, since finding the owner takes a while on macOS. Others may only not have been found. */
const ownConnections = new WeakSet<Connection>()

/** Whether this user has opened the connection. Also accepts root, who has access to everything anyway. */
export async function isOwner(connection: Connection): Promise<boolean> {
  // On Windows, the owner of a connection can't be determined.
  if (!process.getuid || ownConnections.has(connection)) return true
  const user = await callerUser(connection)
  if (user !== process.getuid() && user !== 0) return false
  ownConnections.add(connection)
  return true
}

/** Whether another user of this machine listens on a port. */
export async function isOthersPort(port: number): Promise<boolean> {
  const own = process.getuid?.()
  if (own === undefined) return false
  const users = await listeningUsers(port)
  if (process.platform === 'linux') return users.some((user) => user !== own)
  return !users.includes(own) && isAnswered(port)
}

function isAnswered(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(port, '127.0.0.1')
    socket.once('error', () => resolve(false))
    socket.once('connect', () => {
      socket.destroy()
      resolve(true)
    })
  })
}
