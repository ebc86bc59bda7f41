import { dirname } from 'node:path/posix'
import { addTo } from '../../../common/group-by.ts'
import { keeping } from '../../../common/once.ts'
import type { EntryPoint } from '../../../common/records/findings.ts'
import { quoted } from '../../packs/contract.ts'
import { BASE_PART } from '../../packs/shared/requests.ts'
import type { Run } from '../reading/run.ts'
import { type ResolvedRequest, requestsOf } from './client-requests.ts'
import { entryDefsOf } from './definitions.ts'
import { askedParts } from './entry-uses.ts'
import { baseOf, type ClientRequest, sentTo } from './requests.ts'

export interface RequestedRoutes {
  /** Whether a text requests "/api/orders" instead of "/orders", which a file of its own may handle. */
  asksApi(entry: EntryPoint, text: string): boolean
  /** Returns the requests of a file to each route, whatever their methods. */
  requestsTo(routes: readonly EntryPoint[], path: string): Map<EntryPoint, ResolvedRequest[]>
}

const MOST_BESIDE = 100
// `pages/api/orders.ts`, `routes/api.orders.ts`
const API_FILE = /(?:^|\/)(?:pages|app|routes)\/(?:.*\/)?api[/.]/

/** Finds the routes that answer requests, if several fit the address. */
export function requestedRoutes(run: Run): RequestedRoutes {
  const { findings } = run
  const isSentTo = keeping(sentTo)
  const besideAt = findings.source('files beside', (path) => {
    const folder = `${dirname(path)}/`
    const beside = [...run.workingFiles].filter((other) => other.startsWith(folder) && other !== path)
    return beside.slice(0, MOST_BESIDE).join('\0')
  })
  /** By path of a catch-all route: checks whether a request goes to another route below its folder. */
  const ownRoutes = keeping((path) =>
    findings.once(() => {
      const routes = besideAt(path)
        .split('\0')
        .flatMap((other) => (other ? run.known(other, entryDefsOf) : []))
      const fixed = routes.flatMap(({ api, field }) => (api === 'http' && !field.includes('*') ? sentTo(field) : []))
      return (request: ClientRequest) => fixed.some((isSent) => isSent(request))
    }),
  )

  const hasApiFiles = findings.source('has API files', () => [...run.workingFiles].some((path) => API_FILE.test(path)))
  const asksApi = ({ field }: EntryPoint, text: string): boolean => {
    const [part = ''] = askedParts(field)
    const below = new RegExp(`/(?:${BASE_PART})/${quoted(part)}(?!\\w)`)
    return baseOf(field) === '' && below.test(text) && !!hasApiFiles('')
  }

  function requestsTo(routes: readonly EntryPoint[], path: string): Map<EntryPoint, ResolvedRequest[]> {
    const found = new Map<EntryPoint, ResolvedRequest[]>()
    for (const request of routes.length > 0 ? requestsOf(run, path) : []) {
      const fitting = routes.filter((entry) => isSentTo(entry.field)(request) && !asksApi(entry, request.address))
      const exact = fitting.filter(({ field }) => !field.includes('*'))
      const isMeant = ({ file }: EntryPoint) => exact.length === 0 && !ownRoutes(file)()(request)
      for (const entry of fitting) {
        // An entry without requests isn't called, although the text contains its path.
        found.set(entry, found.get(entry) ?? [])
        if (exact.includes(entry) || isMeant(entry)) addTo(found, entry, request)
      }
    }
    return found
  }

  return { asksApi, requestsTo }
}
