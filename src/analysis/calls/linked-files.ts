import { basename } from 'node:path/posix'
import { groupBy } from '../../../common/group-by.ts'
import { once } from '../../../common/once.ts'
import type { FunctionRef } from '../../packs/contract.ts'
import { fileNamed, languageOf } from '../../packs/registry.ts'
import type { CallPairs, Run } from '../reading/run.ts'
import { COMMENT_LINES } from '../text/comment-lines.ts'
import { importedNames } from '../text/imported-names.ts'
import { MARKUP } from '../text/source-files.ts'
import { bareCode } from './bare-code.ts'
import { withoutImports } from './import-lines.ts'
import type { Gone } from './name-sources.ts'
import { namesOf } from './names.ts'
import { importsOf, namesImported } from './names-in-file.ts'

/** Returns the files that a file imports or, in Go, calls. `gone` adds removed ones to which it still refers. */
export function linkedFiles(run: Pick<Run, 'known' | 'textOf' | 'workingFiles'>, path: string, gone?: Gone): string[] {
  const { links } = languageOf(path)
  if (links) return links(path, run.textOf(path), run.workingFiles, gone?.names)
  const found = run
    .known(path, importsOf)
    .flatMap(
      (specifier) =>
        fileNamed(path, specifier, run.workingFiles) ?? (gone && fileNamed(path, specifier, gone.filesWithGone)) ?? [],
    )
  return [...new Set(found)]
}

const pureTypesIn = (text: string, path: string): string[] => languageOf(path).pureTypes?.(text) ?? []
const valuesFrom = (text: string, path: string): string[] => languageOf(path).valueImports(text)

/** Returns a function that checks whether a file only uses types of another one, so it calls none of its code. */
function typesOnly(run: Run, path: string, { byFile }: CallPairs): (file: string) => boolean {
  const names = namesOf(run)
  const isType = (ref: FunctionRef) => {
    const { file, fn } = names.origin(ref) ?? ref
    return run.known(file, pureTypesIn).includes(fn)
  }
  const resolved = (specifier: string) => fileNamed(path, specifier, run.workingFiles)
  const values = once(() => new Set(run.known(path, valuesFrom).map(resolved)))
  const imported = once(() =>
    importedNames(run.textOf(path)).map((each) => ({ ...each, file: resolved(each.specifier) })),
  )
  const { creates } = languageOf(path)
  if (creates)
    return (file) => {
      const used = byFile.get(file) ?? []
      return used.length > 0 && used.every(({ to }) => isType({ file, fn: to }) && !creates(run.textOf(path), to))
    }
  return (file) => {
    if (byFile.get(file)?.some(({ to }) => !isType({ file, fn: to }))) return false
    if (!values().has(file)) return true
    const from = imported().filter((each) => each.file === file)
    return (
      from.length > 0 &&
      from.every((each) => each.isType || (each.name !== undefined && isType({ file, fn: each.name })))
    )
  }
}

const ACTION = /^(?:@|[a-z_][\w.]*\()/gm
const DECLARATION = /^(?:(?:async[ \t]+)?def|class)\b/gm

/** Whether a module like `signals.py` mostly contains calls and decorators that run when it is imported. */
function actsWhenImported(text: string, path: string): boolean {
  const actions = path.endsWith('.py') ? (text.match(ACTION)?.length ?? 0) : 0
  return actions > 0 && actions * 2 >= (text.match(DECLARATION)?.length ?? 0)
}

/** `from . import models  # noqa: F401` */
const MEANT_UNUSED = /^[ \t]*(?:from|import)\b.*#.*\b(?:noqa|unused-import)\b/gm
const WORD = /[\w$]+/g
const LONGEST_IMPORT = 500

/** Returns a function that checks whether a file never uses the names that it imports from another one. */
function unusedIn(run: Run, path: string): (file: string) => boolean {
  // Go has no unused imports, and a package of Python imports what it exports.
  if (languageOf(path).links || basename(path) === '__init__.py') return () => false
  const text = run.textOf(path)
  const names = once(() => {
    const { moduleImports } = languageOf(path)
    const whole = importedNames(text).map(({ local, specifier }) => ({
      local,
      file: fileNamed(path, specifier, run.workingFiles),
    }))
    const named = Array.from(namesImported(path, text, run.workingFiles), ([local, { file }]) => ({ local, file }))
    const modules = Array.from(moduleImports(path, text, run.workingFiles), ([local, file]) => ({ local, file }))
    return groupBy([...whole, ...named, ...modules], ({ file }) => file)
  })
  const words = once(() => {
    // Scripts may contain markup, in which an apostrophe starts no string.
    const code = path.endsWith('.py') ? bareCode(path, text) : text.replace(COMMENT_LINES, '')
    const lines = code.split('\n')
    const others = withoutImports(lines)
    const used = [
      // In a bundle, other code follows the imports.
      ...lines.map((line, at) => (line.length > LONGEST_IMPORT ? line : others[at])),
      ...(text.match(MEANT_UNUSED) ?? []),
    ].join('\n')
    return new Set((MARKUP.test(path) ? `${used} ${inCamelCase(used)}` : used).match(WORD))
  })
  return (file) => {
    const imported = names().get(file) ?? []
    return (
      imported.length > 0 && imported.every(({ local }) => !words().has(local)) && !run.known(file, actsWhenImported)
    )
  }
}

/** Templates may use a component `OrderList` as `<order-list>`. */
const inCamelCase = (markup: string): string =>
  Array.from(markup.matchAll(/<([a-z]+(?:-[a-z\d]+)*)/g), ([, tag = '']) =>
    tag.replace(/(?:^|-)([a-z])/g, (_, letter: string) => letter.toUpperCase()),
  ).join(' ')

/** Returns the wanted files whose code a file uses. Types have no code. */
export function calledFiles(run: Run, path: string, calls: CallPairs, isWanted: (path: string) => boolean): string[] {
  // Some files are only reached through re-exports.
  const further = [...calls.byFile.keys()].filter((file) => calls.named.has(file))
  const usesOnlyTypes = typesOnly(run, path, calls)
  const isUnused = unusedIn(run, path)
  return [...new Set([...linkedFiles(run, path), ...further])].filter(
    (file) => isWanted(file) && !usesOnlyTypes(file) && (calls.byFile.has(file) || !isUnused(file)),
  )
}
