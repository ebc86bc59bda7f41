import type { LanguageId } from '../../../common/records/profile.ts'
import { languageOf } from '../../packs/registry.ts'
import { anyPattern } from '../../packs/shared/any-pattern.ts'

/** `type orderRepo struct {`, `class FileStore {` */
const STORE =
  /^(?:export\s+)?(?:default\s+|abstract\s+)*(?:class|interface|type)\s+(?!Task)\w*(?:[dD]atabase|[rR]epo(?:s|sitory)?|[sS]torage|(?<![rR]e)[sS]tore)(?:Backend|Provider)?\b(?!\s*[=<[])|^[ \t]*(?:var )?_ \S*(?:Repository|Storage|Store)\s*= \(\*/m
/** The declarations of models, which may extend a class of the application. */
const MODEL: Record<LanguageId, RegExp> = {
  typescript:
    /^(?:export\s+)?(?:default\s+|abstract\s+)*(?:class|async)\s|=\s*async\b|\b[A-Z]\w+\.(?:create|destroy|find|update)\w*\(|^[ \t]*attributes\s*:/m,
  python:
    /^class\s+\w+(?:\((?![^)]*\b\w*(?:Enum|Error|Exception|NamedTuple|TypedDict)\b)[^)]*\))?:|^from\s+\.\w+\s+import\b/m,
  go: /^type\s+[A-Z]\w*\s+struct\b|^func\s+\(\w+\s+\*?[A-Z]/m,
}
const DATABASE =
  /^(?!.*\b(?:cmd|commands?|controllers?|handlers?)\/)(?:.+\/)?(?:daos?|database|datastore|db|repositor(?:y|ies))\/(?:[^/]+\/){0,2}[^/]+\.(?:[cm]?[jt]s|py|go)$/
/** Without tables, `api/models/order.go` is a request, and `models/view/order.go` or `models/rules/stock.ts` uses models. */
const NO_MODELS = /(?:^|\/)(?:api\/models?(?:\/[^/]+)?\.go$|models?\/[^/]+\/)|[.-](?:dto|strategy)\b/i
const OTHER_MODELS = anyPattern(
  // Models of machine learning and of programs in a terminal, and the types of requests and results
  /\b(?:keras|sklearn|tensorflow|torch|transformers|charmbracelet|ApiProperty|pydantic)\b/m,
  // Go code that runs in the background, or keeps its state to itself
  /\bgo func\(|\bmake\(chan\b|^\t\w+\s+sync\.(?:RW)?Mutex\b|^type\s+[A-Z]\w*\s+struct\s*\{\s*[a-z]\w*[ ,]/m,
  // `func Install(ctx context.Context, model Model) error {`
  /^func\s+\w+\(\s*\w+\s+context\.Context\b/m,
)

/** Whether a file is in a folder in which all code accesses data, even without queries of its own. */
export const isInDatabaseFolder = (path: string): boolean => DATABASE.test(path)

/** Whether a file declares a repository or a store, which may keep its data in files or in memory. */
export const declaresStore = (text: string): boolean => STORE.test(text)

/** Whether a file that is named after models declares some of them, and not only code that works with them. */
export const declaresModels = (text: string, path: string): boolean =>
  !NO_MODELS.test(path) && MODEL[languageOf(path).id].test(text) && !OTHER_MODELS.test(text)
