import { type Connection, callerProcess, listeningProcess, workingFolder } from '../../base/programs/connections.ts'

/** The folder in which the program at the other end of a connection works. */
export const peerDir = (connection: Connection): Promise<string | undefined> => folderOf(callerProcess(connection))

/** The folder in which the program that serves a port of this machine works. */
export const listenerDir = (port: number): Promise<string | undefined> => folderOf(listeningProcess(port))

async function folderOf(looking: Promise<number | undefined>): Promise<string | undefined> {
  const pid = await looking.catch(() => undefined)
  return pid === undefined ? undefined : workingFolder(pid)
}
