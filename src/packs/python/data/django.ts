import { type OpRule, type Pack, quoted, type SchemaTable } from '../../contract.ts'
import { sqlVerb } from '../../shared/sql.ts'
import { assignedIn, classesOf, type PythonClass } from '../classes.ts'
import { djangoOrm as example } from '../examples/django.ts'
import { assigned, looped, typed } from './rows.ts'

const table = (match: RegExpExecArray) => `table:${match[1]}`

const schemaVerbs: Record<string, string> = { CreateModel: 'CREATE TABLE', DeleteModel: 'DROP TABLE' }

const ops: OpRule[] = [
  {
    kind: 'write',
    re: /\b([A-Z]\w*)\.objects\.a?(create|get_or_create|update_or_create|bulk_create)\(/,
    target: table,
    verb: (match) => (match[2] === 'update_or_create' ? 'UPSERT' : 'INSERT'),
    weak: true,
  },
  {
    kind: 'write',
    re: /\b([A-Z]\w*)\.objects\b[^#]*\.a?(update|delete)\(/,
    target: table,
    verb: (match) => sqlVerb(match[2] ?? ''),
    weak: true,
  },
  {
    kind: 'read',
    re: /\b([A-Z]\w*)\.objects\.(?:filter|get|all|exclude|values|values_list|count|first|last|aggregate|annotate|select_related|prefetch_related|order_by|exists|in_bulk)\(/,
    target: table,
    verb: () => 'SELECT',
    weak: true,
  },
  {
    kind: 'read',
    re: /\ba?get_(?:object|list)_or_404\(\s*(?:\w+\.)*([A-Z]\w*)\b/,
    target: table,
    verb: () => 'SELECT',
    weak: true,
  },
  {
    kind: 'schema',
    re: /\bmigrations\.(CreateModel|DeleteModel|AddField|RemoveField|AlterField|RenameField)\(\s*(?:model_)?name\s*=\s*['"](\w+)['"]/,
    target: (match) => `table:${match[2]}`,
    verb: ({ 1: operation = '' }) => schemaVerbs[operation] ?? 'ALTER TABLE',
    weak: true,
  },
]

const MODELS = /(?:^|\/)models(?:\.py|\/[^/]+\.py)$/

const OTHER_MODELS = /\bBase\b|\bdb\.Model\b|\bSQLModel\b/
const MODEL = /Model\b|\bAbstract(?:Base)?User\b/
const FIELD = /^\s+\w+\s*=\s*(?:models|fields)\.\w*(?:Field|ForeignKey)\(/m

/** Returns classes with database fields, and those that extend them. Other libraries have models, too. */
function modelsAmong(classes: readonly PythonClass[], text: string): PythonClass[] {
  if (!/\bmodels\.Model\b|^[ \t]*(?:from|import)[ \t]+django/m.test(text)) return []
  const isPydantic = /^[ \t]*from[ \t]+pydantic\b.*\bBaseModel\b/m.test(text)
  const model = isPydantic ? /(?<!\bBase)Model\b/ : MODEL
  const models = new Map<string, PythonClass>()
  for (const each of classes) {
    const isHeir = each.bases.match(/\w+/g)?.some((base) => models.has(base))
    if (isHeir || model.test(each.bases) || FIELD.test(each.body)) models.set(each.name, each)
  }
  return [...models.values()].filter(({ bases }) => !OTHER_MODELS.test(bases))
}

function tables(text: string, path: string): SchemaTable[] {
  const folder = /([^/]+)\/models(?:\.py|\/[^/]+\.py)$/.exec(path)?.[1]
  return modelsAmong(classesOf(text), text).flatMap(({ name, line, body }): SchemaTable[] => {
    if (/\babstract\s*=\s*True\b/.test(body)) return []
    const stored = /\bdb_table\s*=\s*['"](\w+)['"]/.exec(body)?.[1]
    const app = /\bapp_label\s*=\s*['"](\w+)['"]/.exec(body)?.[1] ?? folder
    return [
      {
        name: stored ?? (app ? `${app}_` : '') + name.toLowerCase(),
        source: 'Django model',
        line,
        aliases: [name],
        fields: assignedIn(body, '=\\s*models\\.\\w+\\('),
      },
    ]
  })
}

export const djangoOrm: Pack = {
  id: 'python/data/django',
  name: 'Django ORM',
  roles: [
    {
      layer: 'data',
      registers: /^class\s+\w+\((?:\w+\.)*(?:\w*QuerySet|(?<=models\.)Manager|(?:Base|Model)Manager)\b/m,
      imports: /^django\.db(\.|$)/,
    },
    { layer: 'data', uses: /\.objects\.\w+\(/ },
  ],
  ops,
  instances: {
    loads: [
      assigned('MODEL\\.objects\\.'),
      assigned('a?get_object_or_404\\(\\s*MODEL'),
      looped('MODEL\\.objects\\.'),
      typed,
    ],
    makes: [assigned('MODEL\\(')],
    // Other objects, such as images, are saved to a place.
    saves: (name) => new RegExp(`\\b${quoted(name)}\\.a?save\\(\\s*(?:\\)|\\*|\\w+\\s*=|$)`),
    removes: (name) => new RegExp(`\\b${quoted(name)}\\.a?delete\\(\\s*\\)`),
    byThemselves: true,
    sign: /\.a?(?:save|delete)\(/,
  },
  schema: { files: (path) => MODELS.test(path), tables },
  example: { data: [example] },
}
