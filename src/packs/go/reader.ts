import type { Declared } from '../contract.ts'
import { ofLastText } from '../shared/last-text.ts'
import { lineCounter } from '../shared/line-counter.ts'

const METHOD = String.raw`\([ \t]*(?:\w+[ \t]+)?\*?[ \t]*(\w+)(?:\[[^\]\n]*\])?[ \t]*\)[ \t]*(\w+)`
const FUNCTIONS = new RegExp(String.raw`^func[ \t]+(?:${METHOD}|(\w+))[ \t]*[([]`, 'gm')

const DECLARATIONS = /^((?:type|var|const)[ \t]*\([ \t]*$)((?:(?!\))[^\n]+\n?|\n)*)|^(?:type|var|const)[ \t]+(\w+)/gm
const IN_BLOCK = /^\t([A-Za-z_]\w*)/gm

/** Methods are named `Type.Method`. */
export function functions(text: string): Declared[] {
  const lineOf = lineCounter(text)
  return [...text.matchAll(FUNCTIONS)].map(({ index, 1: type, 2: method, 3: name = '' }) => ({
    name: type ? `${type}.${method}` : name,
    line: lineOf(index),
  }))
}

export function declarations(text: string): Declared[] {
  const lineOf = lineCounter(text)
  return [...text.matchAll(DECLARATIONS)]
    .flatMap(({ index, 1: opening = '', 2: block = '', 3: single }) => {
      if (single) return [{ name: single, line: lineOf(index) }]
      const start = index + opening.length
      return [...block.matchAll(IN_BLOCK)].map((each) => ({ name: each[1] ?? '', line: lineOf(start + each.index) }))
    })
    .filter(({ name }) => name !== '_')
}

const TYPES = /^type[ \t]+(\w+)|^\t(\w+)[ \t]+(?:struct|interface)[ \t]*\{/gm

export const typesIn = (text: string): string[] =>
  Array.from(text.matchAll(TYPES), ([, single, inBlock = '']) => single ?? inBlock)

const codeOf = ofLastText(onlyCode)

/** Whether code contains something like `Order{`, `OrderID(id)` or `new(Order)`, or embeds the type in another one. */
export function creates(text: string, type: string): boolean {
  const name = `(?:\\w+\\.)?${type}`
  return new RegExp(
    `(?<!\\w)${type}(?:\\[[^\\]\\n]*\\])?[({]|\\bnew\\(${name}\\b|^[ \\t]+\\*?${name}[ \\t]*$`,
    'm',
  ).test(codeOf(text))
}

const INTERFACES = /^(\t?)(?:type[ \t]+)?(\w+)[ \t]+interface[ \t]*\{[ \t]*$([\s\S]*?)^\1\}/gm
const IN_INTERFACE = /^\t\t?([A-Za-z_][\w.]*)(\(|[ \t]*$)/gm

/** Returns the methods of each interface, named `Type{Method`, and the interfaces in it, named `Type{*Other`. */
export const interfaceMethods = (text: string): string[] =>
  text.includes('interface')
    ? [...text.matchAll(INTERFACES)].flatMap(([, , type = '', body = '']) =>
        Array.from(body.matchAll(IN_INTERFACE), ([, name = '', end]) => `${type}{${end === '(' ? '' : '*'}${name}`),
      )
    : []

export type GoImport = { path: string; alias: string }

const IMPORT = /^import[ \t]+(?:([\w.]+)[ \t]+)?"([^"\n]+)"/gm
const IMPORT_BLOCK = /^import[ \t]*\(((?:(?!import|[ \t]*\)).*\n)*)[ \t]*\)/gm
const IN_IMPORT_BLOCK = /^[ \t]*(?:([\w.]+)[ \t]+)?"([^"\n]+)"/gm

/** `alias` is the name that the file uses for the package. */
export function importsOf(text: string): GoImport[] {
  const inBlocks = [...text.matchAll(IMPORT_BLOCK)].flatMap(([, block = '']) => [...block.matchAll(IN_IMPORT_BLOCK)])
  return [...text.matchAll(IMPORT), ...inBlocks].map(([, alias, path = '']) => ({
    path,
    alias: alias ?? packageName(path),
  }))
}

/** Returns `pgx` for `github.com/jackc/pgx/v5`, and `redis` for `github.com/redis/go-redis/v9`. */
function packageName(path: string): string {
  const name = path.split('/').findLast((element) => !/^v\d+$/.test(element)) ?? path
  return name.replace(/^go-|-go$|\.go$/g, '').replace(/[-.]/g, '_')
}

const REQUIREMENT = /^[ \t]*(?:require[ \t]+)?((?=[\w-]*\.)[\w.-]+\/\S+?)(?:\/v\d+)?[ \t]+v(?!.*\/\/ indirect)/gm

/** Returns the modules that the code itself imports, without their major versions. */
export const dependencies = (text: string): string[] => [...text.matchAll(REQUIREMENT)].map(([, path = '']) => path)

const NOT_CODE = /\/\*[\s\S]*?(?:\*\/|$)|\/\/.*|`[^`]*`|"(?:\\.|[^"\\\n])*"|'(?:\\.[^'\n]*|[^'\\\n])'/g

/** Removes the comments and strings that have several lines, such as examples and templates of code. */
export const withoutLongTexts = (text: string): string =>
  text.replace(NOT_CODE, (found) => (found.includes('\n') ? found.replace(/.+/g, '') : found))

/** Removes comments and the contents of strings. After a string with "//", the rest of the line is lost. */
export function onlyCode(text: string): string {
  const emptied = (found: string) => {
    if (found.startsWith('/')) return ''
    return /\/\/.*$/.test(found) ? '""//' : '""'
  }
  return text.replace(NOT_CODE, emptied).replace(/\/\/.*/g, '')
}
