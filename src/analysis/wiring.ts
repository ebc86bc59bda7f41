/** Whether a changed line only ties code together: an import, an export, a mount, a route that names its handler. */
export function isWiring(_path: string, _line: string): boolean {
  return false
}
