import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { typescriptReader as reader } from '../../../src/packs/typescript/reader.ts'
import type { Row } from '../input/row.ts'

const FILES = 20_000
const TSCONFIG = '{ "compilerOptions": { "paths": { "@/*": ["./src/*"] } } }'

/** By path: files of about 60 lines with five imports each. Every folder has a hundred of them. */
const texts = new Map<string, string>()

/** Uses a new list of files each time, as an analysis does, so that nothing is cached. */
export const aliases: Row = {
  name: `five imports in each of ${FILES} TypeScript files, found and resolved through a root alias`,
  against: 'finding them in the text',
  async measure({ folder }) {
    const root = join(folder, 'aliases')
    prepare(root)
    reader.prepare?.(root)
    const files = new Set([...texts.keys(), 'tsconfig.json'])
    for (const [path, text] of texts)
      for (const specifier of reader.imports(text))
        if (!reader.resolve(path, specifier, files)) throw new Error(`${specifier} leads nowhere.`)
  },
  async unavoidable() {
    for (const text of texts.values()) reader.imports(text)
  },
}

function prepare(root: string): void {
  if (texts.size) return
  mkdirSync(root)
  writeFileSync(join(root, 'tsconfig.json'), TSCONFIG)
  const module = (n: number) => `part-${Math.floor((n % FILES) / 100)}/file-${n % FILES}`
  const body = Array.from({ length: 55 }, (_, n) => `  const value${n} = await compute(${n}, 'text') // for the total`)
  for (let n = 0; n < FILES; n++) {
    const imports = [1, 2, 3, 4, 5].map((k) => `import { name${k} } from '@/${module(n * 7 + k * 131)}'`)
    texts.set(`src/${module(n)}.ts`, [...imports, `export async function run${n}() {`, ...body, '}'].join('\n'))
  }
}
