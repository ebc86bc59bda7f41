const STRING = String.raw`"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*'`
const IN_SCRIPT = new RegExp(
  String.raw`\/\*[\s\S]*?(?:\*\/|$(?![\s\S]))|\/\/.*|${STRING}|${'`'}(?:\\[\s\S]|[^${'`'}\\])*${'`'}`,
  'g',
)
const IN_PYTHON = new RegExp(String.raw`#.*|[fF]?"""[\s\S]*?"""|[fF]?'''[\s\S]*?'''|[fF]?(?:${STRING})`, 'g')

const blank = (text: string) => text.replace(/[^\n]/g, ' ')

/** A file's text with blanks for its comments and strings; what a string computes is code, too. */
export const bareCode = (path: string, text: string): string =>
  path.endsWith('.py')
    ? text.replace(IN_PYTHON, (found) => (/^f/i.test(found) ? withoutText(found, /\{[^{}]*\}/g) : blank(found)))
    : text.replace(IN_SCRIPT, (found) => (found.startsWith('`') ? withoutText(found, /\$\{[^{}]*\}/g) : blank(found)))

function withoutText(string: string, computed: RegExp): string {
  let [code, end] = ['', 0]
  for (const { 0: piece, index } of string.matchAll(computed)) {
    code += blank(string.slice(end, index)) + piece
    end = index + piece.length
  }
  return code + blank(string.slice(end))
}
