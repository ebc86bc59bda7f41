import type { Given, Provided, TypedName } from '../contract.ts'
import { lineCounter } from '../shared/line-counter.ts'

const ALL = /^[ \t]*from\s+([\w.]+)\s+import\s+\*/gm

/** Other modules can use all imported names. Only those imported with "*" aren't in the text. */
export const given = (text: string): Given[] =>
  Array.from(text.matchAll(ALL), ([, from]) => ({ name: '*', own: '*', from }))

const PROVIDED = /^(\w+)\s*(?::\s*\w+\s*)?=\s*Annotated\[[^=]*?\bDepends\(\s*(\w+)/gm

/** `CurrentUser = Annotated[User, Depends(get_user)]` */
export const provided = (text: string): Provided[] =>
  Array.from(text.matchAll(PROVIDED), ([, type = '', fn = '']) => ({ type, fn }))

const TYPE = String.raw`(?:\w+\.)*[A-Z]\w*`
const TYPED = new RegExp(
  [
    // `orders: OrderService = Depends()`, `orders: Annotated[OrderService, Depends()]`
    String.raw`(?<!\w)(\w+)\s*:\s*(?:(?:Annotated|Optional)\[\s*)?["']?(${TYPE})`,
    // `self.orders = OrderService(db)`, `order = get_object_or_404(Order, pk=1)`, `OrdersDep = Annotated[OrderService, …]`
    String.raw`(?<!\w)(\w+)\s*=\s*(?:await\s+)?(?:(?:Depends\(|Annotated\[|a?get_object_or_404\()\s*)?(?!(?:\w+\.)*[A-Z]\w*\.[a-z_])((?:\w+\.)*\w+)(?=\s*[(,)])`,
    String.raw`\bclass\s+(\w+)\(\s*((?:\w+\.)*\w+[^()=]{0,1000})`,
    // A lookahead, because the parameters contain types that must be found, too.
    String.raw`\bdef\s+(\w+)(?=\([^()]*(?:\([^()]*\)[^()]*)*\)\s*->\s*["']?(${TYPE}))`,
    String.raw`\bwith\s+((?:\w+\.)*\w+)\([^()]*\)\s+as\s+(\w+)`,
    // A property often creates the object that it returns.
    String.raw`\bdef\s+(\w+)(?=\([^()]*\):\s*return\s+(${TYPE})\()`,
    // `orders = OrderRepository.of(session)`, `order = Order.objects.get(pk=1)`: usually an instance of that class
    String.raw`(?<!\w)(\w+)\s*=\s*(?:await\s+)?((?:[a-z_]\w*\.)*[A-Z]\w*)(?:\.[a-z_]\w*)+\(`,
  ].join('|'),
  'g',
)

/** Finds the types of variables, the bases of classes, and the return types of functions. */
export function types(text: string): TypedName[] {
  const lineOf = lineCounter(text)
  return Array.from(text.matchAll(TYPED), (match): TypedName[] => {
    const [name = '', type = ''] = match.slice(1).filter(Boolean)
    const line = lineOf(match.index)
    if (match[9]) return [[type, name, line]]
    return (match[5] ? basesIn(type) : [type]).map((each) => [name, each, line])
  }).flat()
}

/** Returns the classes in `Owned, base.Service[Order, list[int]], metaclass`, without their parameters and comments. */
const basesIn = (list: string): string[] =>
  list
    .replace(/#.*/g, '')
    .replace(/\[(?:[^[\]]|\[[^[\]]*\])*\]/g, '')
    .split(',')
    .flatMap((each) => /^\s*((?:\w+\.)*\w+)\s*$/.exec(each)?.[1] ?? [])
