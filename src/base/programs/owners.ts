import { connect } from 'node:net'
import { type Connection, callerUser, listeningUsers } from './connections.ts'

// Every user of a machine can reach all that listens on it.

/** Whether a connection comes from the person who runs this program, or from root, who can do all that they can. */
export async function isOwner(connection: Connection): Promise<boolean> {
  const own = process.getuid?.()
  // Windows has no such ids, and shows nobody's connections.
  if (own === undefined) return true
  const user = await callerUser(connection)
  return user === own || user === 0
}

/** Whether another user of this machine serves a port. */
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
