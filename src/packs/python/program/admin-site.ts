import type { Interpreter } from '../../program/language.ts'
import { ClassValue, FunctionValue, itemsIn, Library, Router, Thing, type Value } from '../../program/values.ts'
import { familyOf } from './views.ts'

/** Matches the functions that add the pages of a model to Django's administration. */
export const REGISTERS_MODEL = /^django\.contrib\.(?:gis\.)?admin\.(?:decorators\.|site\.|sites\.site\.)?register$/
const SITE = /\badmin\w*(?:\.sites?)*\.urls$/

/** The routes that an application adds to Django's administration, in the method `get_urls` of its classes. */
export class AdminSite {
  readonly #router = new Router()
  readonly #classes = new Map<ClassValue['code'], { type: ClassValue; path: string }>()
  readonly #completed = new Set<ClassValue['code']>()

  constructor() {
    this.#router.needsMount = true
  }

  /** `@admin.register(Order)`, `admin.site.register([Order, Cart], OrderAdmin)` */
  register(run: Interpreter, models: readonly Value[], type: Value): void {
    if (!(type instanceof ClassValue) || !familyOf(type).family.some((each) => each.method('get_urls'))) return
    const all = models.flatMap((each) => itemsIn(run.force(each)))
    const path = all.map((each) => pathOf(run.force(each))).find((each) => each !== undefined)
    if (path !== undefined) this.#classes.set(type.code, { type, path })
  }

  /** Mounts the routes if a value is the administration: `path('admin/', admin.site.urls)` */
  mount(on: Router, value: Value, path: Parameters<Router['mount']>[1]): void {
    const name = value instanceof Library || value instanceof Thing ? value.name : ''
    if (SITE.test(name)) on.mount(this.#router, path)
  }

  /** Runs the methods of the classes. `add` adds the entries of a table. */
  complete(run: Interpreter, add: (router: Router, table: Value) => void): void {
    for (const { type, path } of this.#classes.values()) {
      if (this.#completed.has(type.code)) continue
      this.#completed.add(type.code)
      run.limited(() => {
        const create = run.force(run.member(new Thing('self', type), 'get_urls'))
        if (!(create instanceof FunctionValue)) return
        const router = new Router()
        this.#router.mount(router, path)
        add(router, run.apply(create, [], undefined))
      })
    }
  }
}

/** Returns the path of a model: `/shop/order`. */
function pathOf(model: Value): string | undefined {
  if (model instanceof ClassValue) {
    const [, folder = ''] = /(\w+)\/models(?:\/.*|\.py)$/.exec(model.scope.file) ?? []
    return folder && `/${folder}/${model.code.name.toLowerCase()}`
  }
  const [, library = '', name = ''] =
    (model instanceof Library && /(\w+)\.models\.(?:\w+\.)*(\w+)$/.exec(model.name)) || []
  return library ? `/${library}/${name.toLowerCase()}` : undefined
}
