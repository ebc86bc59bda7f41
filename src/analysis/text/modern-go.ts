const EMPTY_INTERFACE = /\binterface ?\{\}/g
// `fmt.Errorf("not found")`
const PLAIN_ERROR = /\bfmt\.Errorf(?=\("[^"%\\\n]*"\))/g
const UNUSED_VALUE = /(?<=\bfor \w+), _(?= :?= range\b)/g
const DECLARED = /(?<=^\s+)var (\w+) = /gm
const COPY = /\bfor (\w+), (\w+) := range ([\w.]+) \{\s*([\w.]+)\[\1\] = \2\s*\}/g

/** Writes Go code as newer versions and linters do: `for i, _ := range orders` as `for i := range orders`. */
export const withModernGo = (code: string): string =>
  code
    .replace(EMPTY_INTERFACE, 'any')
    .replace(PLAIN_ERROR, 'errors.New')
    .replace(UNUSED_VALUE, '')
    .replace(DECLARED, '$1 := ')
    .replace(COPY, 'maps.Copy($4, $3)')
