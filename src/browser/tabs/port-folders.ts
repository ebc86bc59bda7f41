import { type Connection, callerProcess, listeningProcess, workingFolder } from '../../base/programs/connections.ts'

/** Returns the working folder of the program at the other end of a connection. */
export const peerDir = (connection: Connection): Promise<string | undefined> => folderOf(callerProcess(connection))

/** Returns the working folder of the program that listens on a port. */
export const listenerDir = (port: number): Promise<string | undefined> => folderOf(listeningProcess(port))

async function folderOf(looking: Promise<number | undefined>): Promise<string | undefined> {
  const pid = await looking.catch(() => undefined)
  return pid === undefined ? undefined : workingFolder(pid)
}
