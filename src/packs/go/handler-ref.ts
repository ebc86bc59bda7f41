const TRAILING_ARGUMENTS = /\((?:[^()]|\([^()]*\))*\)$/
const NAME = /^[A-Za-z_][\w.]*$/

/** The name of the handler that an argument stands for: `h.Create`, `&handler`, or the factory in `orders.Create(db)`. */
export function handlerRef(text: string): string | undefined {
  const name = text.trim().replace(/^&/, '').replace(TRAILING_ARGUMENTS, '')
  return NAME.test(name) ? name : undefined
}
