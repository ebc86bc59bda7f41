/** Where models are looked for that are declared in code. */
export const isModelFile = (path: string): boolean => /\.[jt]s$/.test(path) && /entit|model/i.test(path)

/** The model that a variable such as `orderRepository` or `OrderModel` stands for. */
export const modelOf = (receiver: string): string => receiver.replace(/(?<=.)(?:Model|Collection|Repository|Repo)$/, '')

/** The text from just behind an opening bracket to the one that closes it, or to the end. */
export function enclosed(text: string, start: number): string {
  let depth = 1
  for (let at = start; at < text.length; at++) {
    if ('([{'.includes(text.charAt(at))) depth++
    else if (')]}'.includes(text.charAt(at)) && --depth === 0) return text.slice(start, at)
  }
  return text.slice(start)
}
