const TRAILING_ARGUMENTS = /\((?:[^()]|\([^()]*\))*\)$/
const NAME = /^[A-Za-z_][\w.]*$/

/** Finds the name in `h.Create` and `&handler`, and the factory in `orders.Create(db)`. */
export function handlerRef(text: string): string | undefined {
  const name = text.trim().replace(/^&/, '').replace(TRAILING_ARGUMENTS, '')
  return NAME.test(name) ? name : undefined
}
