import { keeping } from '../../../../common/once.ts'
import type { FileList } from '../../contract.ts'
import { implementationsOf } from '../methods-meant.ts'
import { folderOf, type GoIndex, importedPackage, type Method } from '../packages.ts'

/** The questions about the packages of a repository that a running program asks. */
export interface KnownNames {
  /** Returns the folder of an imported package; undefined for a library. */
  folderOf(path: string): string | undefined
  /** Returns the file that declares a name of a package. */
  declaring(folder: string, name: string): string | undefined
  /** Returns the methods with a name, of all types or those of a package. */
  methods(name: string, folder?: string): readonly Method[]
  methodNames(folder: string, type: string): readonly string[]
  /** Returns a method of the types that implement an interface. */
  implementations(folder: string, type: string, name: string): readonly Method[]
  /** Returns the files outside of the code that may declare routes, and those that are generated from them. */
  specifications(): readonly string[]
}

const SPECIFICATION = /(?:^|\/)conf\/routes$|\.proto$|\.pb\.gw\.go$/

export const knownNames = (index: GoIndex, files: FileList): KnownNames => ({
  folderOf(path) {
    const file = importedPackage(index, path)?.files[0]
    return file === undefined ? undefined : folderOf(file)
  },
  declaring: (folder, name) => index.pkgs.get(folder)?.decls.get(name),
  methods: (name, folder) => (folder === undefined ? index : index.pkgs.get(folder))?.methods.get(name) ?? [],
  methodNames: (folder, type) =>
    Array.from(index.pkgs.get(folder)?.methods ?? []).flatMap(([name, all]) =>
      all.some((method) => method.type === type) ? name : [],
    ),
  implementations(folder, type, name) {
    const home = index.pkgs.get(folder)
    return home ? implementationsOf(index, home, type, name) : []
  },
  specifications: () => [...files].filter((file) => SPECIFICATION.test(file)),
})

/** Returns the answer to a question of `askedNames` as JSON. */
export function answerAbout(names: KnownNames, question: string): string | undefined {
  const [name, ...given] = JSON.parse(question) as [keyof KnownNames, ...string[]]
  return JSON.stringify((names[name] as (...given: string[]) => unknown)(...given))
}

/** Returns names that are looked up with `lookUp`, so that its caller knows all questions. */
export function askedNames(lookUp: (question: string) => string | undefined): KnownNames {
  const ask = keeping((question) => {
    const answer = lookUp(question)
    return answer === undefined ? undefined : (JSON.parse(answer) as unknown)
  })
  const asking =
    <Name extends keyof KnownNames>(name: Name) =>
    (...given: Parameters<KnownNames[Name]>) =>
      ask(JSON.stringify([name, ...given])) as ReturnType<KnownNames[Name]>
  return {
    folderOf: asking('folderOf'),
    declaring: asking('declaring'),
    methods: asking('methods'),
    methodNames: asking('methodNames'),
    implementations: asking('implementations'),
    specifications: asking('specifications'),
  }
}
