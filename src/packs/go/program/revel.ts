import type { Interpreter } from '../../program/language.ts'
import { addNamedRoute } from '../../program/specifications.ts'
import { type FunctionValue, Thing } from '../../program/values.ts'

const FILE = /(?:^|\/)conf\/routes$/
// `GET /orders/:id Orders.Show`
const ROUTE = /^[ \t]*(GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS|WS|\*)[ \t]+(\/\S*)[ \t]+(\w+)\.(\w+)/gm

/** Adds the routes of Revel's applications, which are in a file of their own. */
export function addListedRoutes(
  run: Interpreter,
  files: readonly string[],
  textOf: (file: string) => string,
  /** Returns a method of a controller in a folder. */
  methodIn: (folder: string, type: string, name: string) => FunctionValue | undefined,
): void {
  for (const file of files) {
    if (!FILE.test(file)) continue
    const application = new Thing(file)
    for (const [, method = '', path = '', type = '', name = ''] of textOf(file).matchAll(ROUTE)) {
      const handler = methodIn(file.replace(FILE, ''), type, name)
      if (handler) addNamedRoute(run, application, method === '*' ? 'ALL' : method, path, handler)
    }
  }
}
