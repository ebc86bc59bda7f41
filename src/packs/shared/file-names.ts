import type { Layer } from '../../../common/records/profile.ts'
import { LruCache } from '../../base/lru-cache.ts'

export interface NamedLayer {
  /** "other" for types, helpers and the like, which belong to any layer. */
  layer: Layer
  /** The word has other meanings, too: a `handler` may handle anything, and a `store` may sell books. */
  isVague?: true
  /** A folder with a vague name that is nearer to the file: `services/store/sql/orders.go` may well access data. */
  nearer?: Layer
  /** Models or entities. */
  isModel?: true
}

/** As in `order.repository.mongo.ts`. The names have no "s" at the end. */
const DATABASES = 'drizzle|knex|memory|mongo(?:db|ose)?|mysql|postgre|prisma|redi|sql|sqlite|typeorm'

const LAYERS: readonly (readonly [names: RegExp, NamedLayer])[] = [
  [
    /(?:^|[^a-z])(?:common|constant|const|decorator|dto|enum|error|exception|fixture|form|helper|interface|lib|mapper|mock|schema|serializer|shared|type|util|utility|validation|validator)$/,
    { layer: 'other' },
  ],
  [/(?:service|use-?case)$/, { layer: 'service' }],
  [/controller$/, { layer: 'entry' }],
  [new RegExp(`(?:(?<!-)crud|dao|.[^a-z]repository)(?:[^a-z](?:${DATABASES}))?$`), { layer: 'data' }],
  [/config(?:uration)?$/, { layer: 'config', isVague: true }],
  [/(?:endpoint|handler|middleware|resolver|route|router|viewset)$/, { layer: 'entry', isVague: true }],
  [/(?:(?<!id)entity|(?<!(?:data|ml|view)[-_]?)model)$/, { layer: 'data', isVague: true, isModel: true }],
  [
    /(?:^data|database|db|drizzle|knex|migrat(?:e|ion)|mongo(?:db)?|mongoose|mysql|postgres?|prisma|query|redi|repo|repository|sql|sqlite|storage|(?<!re)store|supabase)$/,
    { layer: 'data', isVague: true },
  ],
]
// The names of files and folders in Python. They precede vague names of folders, which may be their subject.
const PYTHON = new Map<string, NamedLayer>([
  ['views', { layer: 'entry', isVague: true }],
  ['urls', { layer: 'entry', isVague: true }],
  ['resources', { layer: 'entry', isVague: true }],
  ['settings', { layer: 'config', isVague: true }],
  ['managers', { layer: 'data', isVague: true }],
])

/** Folders above these contain whole programs: `services/billing/src/`. */
const PROGRAM = /^(?:src|app|apps|packages|pkg|internal|cmd)$/
/** A program with layers of its own: `backend/services/billing/models/`. In `src/services/`, it is a part of one. */
const SERVICE = /^(?:(?!(?:src|apps?|packages|pkg|internal|cmd)\/)[^/]+\/)?services\/[^/]+\/(?=([^/]+)\/)/
/** GraphQL: `resolvers/Query/index.js` */
const RESOLVER = /(?:^|\/)resolvers\/(?:Mutation|Query|Subscription)\//
/** `repo/order_common/place.go` */
const PARTS = /[-_](?:common|shared)$|(?<!base|db|orm)[-_]models?$/
/** `types/entities/order.ts` are types. */
const TYPES = /^types?$/
const ONE_WORD = /^[A-Z]?[a-z]+$/

/**
 * Returns the layer that a path names. The last word of the nearest name counts, so `services/order-errors.ts` are
 * errors, but clear names precede vague ones. A file's name of one word may be its subject: `services/store.ts`.
 */
export function layerByName(path: string): NamedLayer | undefined {
  if (RESOLVER.test(path)) return { layer: 'entry', isVague: true }
  const [service = '', layer = ''] = SERVICE.exec(path) ?? []
  const [file = '', ...folders] = path
    .slice(layerOfWord(layer) ? service.length : 0)
    .replace(/\.\w+$/, '')
    .split('/')
    .reverse()
  const top = folders.findIndex((folder) => PROGRAM.test(folder))
  const above = top < 0 ? folders : folders.slice(0, top)
  if (layerOfWord(file)?.layer === 'other') return { layer: 'other' }
  const inDjango = path.endsWith('.py') ? PYTHON : undefined
  let vague = inDjango?.get(file.replace(/^\w+_(?=views$)/, ''))
  let nearer: Layer | undefined
  for (const name of ONE_WORD.test(file) ? [...above, file] : [file, ...above]) {
    const found = inDjango?.get(name) ?? layerOfWord(name)
    if (name !== file && PARTS.test(name)) continue
    if (found?.layer === 'other') return TYPES.test(name) ? found : (vague ?? found)
    if (found && !found.isVague) return nearer && name !== file ? { ...found, nearer } : found
    vague ??= found
    if (name !== file) nearer ??= found?.layer
  }
  return vague && nearer !== vague.layer ? { ...vague, nearer } : vague
}

// By name: most paths have the same folders.
const known = new LruCache<NamedLayer | null>(1024 * 1024)

function layerOfWord(name: string): NamedLayer | undefined {
  const found = known.get(name)
  return (found === undefined ? known.keep(name, findLayer(name) ?? null, 0) : found) ?? undefined
}

// `orders_to_repo` aren't a repository.
const FOR_ANOTHER = /[^a-z](?:from|to|into|of|for|with|by)[^a-z]+[a-z]+$/

// `list-repositories.ts` is a function, but `list-repositories.controller.ts` a controller.
const ACTION = /^(?:add|create|delete|fetch|find|get|list|load|remove|update)[^a-z]/

function findLayer(name: string): NamedLayer | undefined {
  const words = name
    .replace(/([a-z])([A-Z])/g, '$1-$2')
    .toLowerCase()
    .replace(/\.(?:default|dist|example|sample)$/, '')
    .replace(FOR_ANOTHER, '')
    .replace(/ies$/, 'y')
    .replace(/s$/, '')
  return ACTION.test(words) && !words.includes('.') ? undefined : LAYERS.find(([names]) => names.test(words))?.[1]
}
