// `super(Order, self)`
const OWN_SUPER = /\bsuper\(\w+,\s*(?:self|cls)\)/g
// `getattr(order, "total")`, `setattr(order, "total", 1)`
const READ = /\bgetattr\((\w+), ?["'](\w+)["']\)/g
const WRITTEN = /^([ \t]*)setattr\((\w+), ?["'](\w+)["'], ?(.*)\)$/gm
const TYPES = String.raw`\[((?:[^[\]]|\[[^[\]]{0,99}\]){0,300})\]`
const OPTIONAL = new RegExp(String.raw`\b(?:typing\.)?Optional${TYPES}`, 'g')
const UNION = new RegExp(String.raw`\b(?:typing\.)?Union${TYPES}`, 'g')
const BETWEEN_TYPES = /,(?![^[\]]*\])\s*/g
const COLLECTION = /\b(?:typing\.)?(Dict|FrozenSet|List|Set|Tuple|Type)(?=\[)/g
const EMPTY = /(?<![\w.])(dict|list|tuple)\(\)/g
const BRACKETS: Readonly<Record<string, string>> = { dict: '{}', list: '[]', tuple: '()' }
// `isinstance(order, (Order, Refund))`, `if name in totals.keys()`
const ONE_OF = /(?<=\bis(?:instance|subclass)\([^()]{1,200}, ?)\(([\w.]+(?:,\s*[\w.]+)+),?\s*\)(?=\))/g
// Django: `url(r"^orders/$", …)`. The pattern may be on the next line.
const URL = /(?<![\w.])url\((?=\s*(?:[rf]{0,2}["']|$))/g
// `re_path(r"^orders/$", …)`, `re_path(r"^orders/", include(…))`
const FIXED_PATH = /(?<![\w.])re_path\((\s*)r?(["'])\^([\w/-]*)(?:\$\2|\2(?=,\s*include\())/g
// Looking back from each character would be slow.
const KEYS = /\.keys\(\)(?<=\bin [\w.]{1,100}\.keys\(\))/g
// `{name: 0 for name in names}`
const SAME_VALUES = /\{(\w+): ([\d.]+|True|False|None|["'][^"'\n]*["']) for \1 in ([\w.]+)\}/g
// `session: "Session"`
const QUOTED_TYPE = /(?<=\w: ?)"([A-Za-z_][\w.]*)"(?=\s*[,)=])/g

/** Writes Python code as newer versions and linters do: `Optional[List[str]]` as `list[str] | None`. */
export const withModernForms = (code: string): string =>
  code
    .replace(OWN_SUPER, 'super()')
    .replace(EMPTY, (_, name: string) => BRACKETS[name]!)
    .replace(ONE_OF, (_, types: string) => types.replace(BETWEEN_TYPES, ' | '))
    .replace(KEYS, '')
    .replace(URL, 're_path(')
    .replace(FIXED_PATH, 'path($1$2$3$2')
    .replace(SAME_VALUES, 'dict.fromkeys($3, $2)')
    .replace(READ, '$1.$2')
    .replace(WRITTEN, '$1$2.$3 = $4')
    .replace(OPTIONAL, '$1 | None')
    .replace(UNION, (_, types: string) => types.replace(BETWEEN_TYPES, ' | '))
    .replace(QUOTED_TYPE, '$1')
    .replace(COLLECTION, (_, name: string) => name.toLowerCase())
