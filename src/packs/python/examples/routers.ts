import type { ApiWriter, ExampleContext, ExampleRoute } from '../../example-contract.ts'
import { routeGroups, serviceImports, serviceOf, subPath, text } from '../../example-text.ts'
import { definition } from './app.ts'

type Framework = {
  name: string
  imports: string
  router(group: string): string
  view(route: ExampleRoute, name: string, call: string): { opening: string[]; body: string[] }
  application: readonly [imports: string, creation: string]
  mount(group: string): string
}

/** The service often has the route's own name. */
export const viewName = (context: ExampleContext, route: ExampleRoute): string => `${context.name(route.name)}_view`

const apiWriter = ({ name, imports, router, view, application, mount }: Framework): ApiWriter => ({
  name,
  wiring: 'app/main.py',
  files(context) {
    const groups = routeGroups(context.spec.routes)
    const names = [...groups.keys()]
    const files = [...groups].map(([group, routes]) => {
      const file = `app/routers/${group}.py`
      const views = routes.flatMap((route) => {
        const { opening, body } = view(route, viewName(context, route), context.call(serviceOf(context, route)))
        return definition(opening, body)
      })
      return [file, text(imports, '', serviceImports(context, file, routes), '', router(group), views)] as const
    })
    const [appImport, creation] = application
    const modules = names.map((group) => `from app.routers import ${group}`)
    return new Map([
      ['app/routers/__init__.py', ''],
      ...files,
      ['app/main.py', text(appImport, '', modules, '', creation, names.map(mount))],
    ])
  },
})

export const fastapi = apiWriter({
  name: 'FastAPI',
  imports: 'from fastapi import APIRouter',
  router: () => 'router = APIRouter()',
  view: (route, name, call) => ({
    opening: [
      `@router.${route.method.toLowerCase()}("${subPath(route)}")`,
      `def ${name}(payload: dict | None = None):`,
    ],
    body: [`return ${call}`],
  }),
  application: ['from fastapi import FastAPI', 'app = FastAPI()'],
  mount: (group) => `app.include_router(${group}.router, prefix="/${group}")`,
})

export const flask = apiWriter({
  name: 'Flask',
  imports: 'from flask import Blueprint, jsonify, request',
  router: (group) => `blueprint = Blueprint("${group}", __name__, url_prefix="/${group}")`,
  view: (route, name, call) => ({
    opening: [`@blueprint.route("${subPath(route)}", methods=["${route.method}"])`, `def ${name}():`],
    body: ['payload = request.get_json(silent=True)', `return jsonify(${call})`],
  }),
  application: ['from flask import Flask', 'app = Flask(__name__)'],
  mount: (group) => `app.register_blueprint(${group}.blueprint)`,
})
