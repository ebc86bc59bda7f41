const EMPTY_INTERFACE = /\binterface ?\{\}/g
// `fmt.Errorf("not found")`
const PLAIN_ERROR = /\bfmt\.Errorf(?=\("[^"%\\\n]*"\))/g
const UNUSED_VALUE = /(?<=\bfor \w+), _(?= :?= range\b)/g
const DECLARED = /(?<=^\s+)var (\w+) = /gm
// Libraries return these errors as they are.
const IS_ERROR = /(!?)\berrors\.Is\((\w+), (io\.\w+|sql\.ErrNoRows)\)/g
const COPY = /\bfor (\w+), (\w+) := range ([\w.]+) \{\s*([\w.]+)\[\1\] = \2\s*\}/g

/** Writes Go code as newer versions and linters do: `for i, _ := range orders` as `for i := range orders`. */
export const withModernGo = (code: string): string =>
  code
    .replace(EMPTY_INTERFACE, 'any')
    .replace(PLAIN_ERROR, 'errors.New')
    .replace(UNUSED_VALUE, '')
    .replace(DECLARED, '$1 := ')
    .replace(IS_ERROR, (_, not: string, error: string, known: string) => `${error} ${not || '='}= ${known}`)
    .replace(COPY, 'maps.Copy($4, $3)')
