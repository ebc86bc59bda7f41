import { languageOf } from '../../packs/registry.ts'
import { type ChangedFile, type Run, reviewedCode } from '../reading/run.ts'
import { textBefore } from '../text/docstrings.ts'
import { importedWords } from './import-lines.ts'
import { namesOf } from './names.ts'
import { namesIn } from './names-in-file.ts'

const IMPORTS = /\b(?:import|from|require)\b/

/** Returns the new files that code imports under names that meant something else before, so it may call them unchanged. */
export function replacementsIn(run: Run): ReadonlySet<string> {
  const added = new Set(run.reviewed.flatMap(({ path, status }) => (status === 'added' ? path : [])))
  const edited = added.size === 0 ? [] : reviewedCode(run).filter(({ path }) => !added.has(path))
  const found = edited.flatMap((file) =>
    run.findings.keep(`imported again in ${file.path}`, () => {
      run.seeChange(file.path)
      return importedAgain(run, file)
    }),
  )
  return new Set(found.filter((path) => added.has(path)))
}

/** Returns the files that an edited file imports under names that it also imported before. */
function importedAgain(run: Run, { path, content, hunks }: ChangedFile): string[] {
  if (!hunks.some(({ lines }) => lines.some(({ t, text }) => t === '+' && IMPORTS.test(text)))) return []
  const names = namesOf(run)
  const before = textBefore(content, hunks)
  const imported = [...importedWords(before.split('\n'))].flatMap((name) => names.importedFrom(path, name) ?? [])
  const passed = run.known(path, namesIn).given.filter(({ from }) => from)
  if (passed.length === 0) return imported
  const given = new Set(
    languageOf(path)
      .given?.(before)
      .map(({ name }) => name),
  )
  const passedOn = passed.flatMap(({ name }) =>
    given.has(name) ? (names.origin({ file: path, fn: name })?.file ?? []) : [],
  )
  return [...imported, ...passedOn]
}
