import { contextBridge, ipcRenderer, webUtils } from 'electron'
import { BRIDGE } from '../common/records/desktop.ts'

// Runs before the page's own script and isolated from it. The page can only access this object of the app.
const members = Object.entries(BRIDGE).map(([member, { channel, kind }]) => {
  if (kind === 'request') return [member, (argument: unknown) => ipcRenderer.invoke(channel, argument)]
  if (kind === 'message') return [member, (argument: unknown) => ipcRenderer.send(channel, argument)]
  const subscribe = (run: (value: unknown) => void) => {
    ipcRenderer.on(channel, (_event, value) => run(value))
  }
  return [member, subscribe]
})

contextBridge.exposeInMainWorld('quillmapDesktop', {
  ...Object.fromEntries(members),
  droppedPath: (file: Parameters<typeof webUtils.getPathForFile>[0]) => webUtils.getPathForFile(file),
})
