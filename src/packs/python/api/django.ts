import { type EntryDefinition, lineAt, type MountPrefix, type Pack } from '../../contract.ts'
import { joinPath } from '../../shared/http.ts'
import { django as example } from '../examples/django.ts'

const PATH = '\\b(?:re_)?path\\(\\s*r?([\'"])(.*?)\\1\\s*,\\s*'
const VIEW = new RegExp(`${PATH}(?!include)([\\w.]+)`, 'g')
const VIEWSET = /\brouter\.register\(\s*r?(['"])(.*?)\1\s*,\s*([\w.]+)/g
const INCLUDE = new RegExp(`${PATH}include\\(\\s*\\(?\\s*['"]([\\w.]+)['"]`, 'g')

const params = (path: string) =>
  path
    .replace(/\(\?P<(\w+)>[^)]*\)/g, ':$1')
    .replace(/<(?:[^<>:]+:)?(\w+)>/g, ':$1')
    .replace(/^\^|\$$/g, '')

function entries(text: string, path: string): EntryDefinition[] {
  if (!/(^|\/)urls\.py$/.test(path) && !/\burlpatterns\b|\brouter\.register\(/.test(text)) return []
  return [...text.matchAll(VIEW), ...text.matchAll(VIEWSET)].map((match) => ({
    api: 'http',
    root: 'ALL',
    field: joinPath(params(match[2] ?? '')),
    line: lineAt(text, match.index),
    handler: match[3] ?? '',
  }))
}

function handlerMethods(decorators: readonly string[]): string[] {
  const text = decorators.join('\n')
  const list = /@(?:require_http_methods|api_view)\(\s*[[(]([^\])]*)/.exec(text)?.[1]
  if (list !== undefined) return list.toUpperCase().match(/\w+/g) ?? []
  const one = /@require_(GET|POST|safe)\b/.exec(text)?.[1]
  if (!one) return []
  return [one === 'POST' ? 'POST' : 'GET']
}

const mounts = (text: string): MountPrefix[] =>
  [...text.matchAll(INCLUDE)].map((match) => ({ prefix: params(match[2] ?? ''), module: match[3] ?? '' }))

export const django: Pack = {
  id: 'python/api/django',
  name: 'Django and Django REST framework',
  libraries: {
    django: ['Django', 'framework'],
    djangorestframework: ['Django REST framework', 'api'],
    'django-ninja': ['Django Ninja', 'api'],
  },
  roles: [
    {
      layer: 'entry',
      registers: new RegExp(
        `${PATH}[\\w.]+(?:\\.as_view\\(\\))?\\s*[,)]|\\brouter\\.register\\(|` +
          '\\bclass\\s+\\w+\\(\\s*[\\w.]*(?:APIView|ViewSet|View)\\s*\\)',
      ),
    },
  ],
  entries,
  handlerMethods,
  mounts: { ere: 'include\\(', find: mounts },
  example: { api: [example] },
}
