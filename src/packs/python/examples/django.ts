import type { ApiWriter, DataWriter } from '../../example-contract.ts'
import { routeGroups, serviceImports, serviceOf, snake, subPath, text } from '../../example-text.ts'
import { definition, indented } from './app.ts'
import { viewName } from './routers.ts'

const urlFile = (imports: readonly string[], paths: readonly string[]) =>
  text(imports, '', 'urlpatterns = [', indented(paths.map((path) => `${path},`)), ']')

export const django: ApiWriter = {
  name: 'Django',
  wiring: 'app/urls.py',
  files(context) {
    const groups = routeGroups(context.spec.routes)
    const files = [...groups].flatMap(([group, routes]) => {
      const file = `app/${group}/views.py`
      const views = routes.flatMap((route) =>
        definition(
          [`@require_http_methods(["${route.method}"])`, `def ${viewName(context, route)}(request):`],
          [
            'payload = json.loads(request.body or "{}")',
            `return JsonResponse(${context.call(serviceOf(context, route))}, safe=False)`,
          ],
        ),
      )
      const imports = [
        'import json',
        '',
        'from django.http import JsonResponse',
        'from django.views.decorators.http import require_http_methods',
        '',
        ...serviceImports(context, file, routes),
      ]
      const paths = routes.map((route) => `path("${subPath(route).slice(1)}", views.${viewName(context, route)})`)
      return [
        [`app/${group}/__init__.py`, ''],
        [file, text(imports, views)],
        [`app/${group}/urls.py`, urlFile(['from django.urls import path', '', 'from . import views'], paths)],
      ] as const
    })
    const mounts = [...groups.keys()].map((group) => `path("${group}/", include("app.${group}.urls"))`)
    return new Map([...files, ['app/urls.py', urlFile(['from django.urls import include, path'], mounts)]])
  },
}

export const djangoOrm: DataWriter = {
  name: 'Django ORM',
  files(models) {
    const classes = models.flatMap(({ name, table, fields }) =>
      definition(
        [`class ${name}(models.Model):`],
        [...fields.map((field) => `${field} = models.TextField()`), '', 'class Meta:', `    db_table = "${table}"`],
      ),
    )
    return new Map([['app/models.py', text('from django.db import models', classes)]])
  },
  imports: (_file, models) => [`from app.models import ${models.map(({ name }) => name).join(', ')}`],
  write: ({ name }, verb) =>
    verb === 'insert'
      ? `${name}.objects.create(**payload)`
      : `${name}.objects.filter(pk=payload["id"]).update(**payload)`,
  read: ({ name }) => `list(${name}.objects.all())`,
  edit({ name }, field) {
    const row = snake(name)
    return [`${row} = ${name}.objects.get(pk=payload["id"])`, `${row}.${field} = "0"`, `${row}.save()`]
  },
}
