import type { UiKind } from '../../common/records/map.ts'
import type { Layer } from '../../common/records/profile.ts'
import type { AnalysisConfig, PathRule } from './config.ts'

/** A file's layer; without its text only the path decides, as far as it can. */
export function roleOf(path: string, config: Pick<AnalysisConfig, 'own'>, _content: string): Layer {
  return classify(path, config.own)
}

/** The layer that the first fitting rule gives a path, else "other". */
export const classify = (path: string, rules: readonly PathRule[]): Layer =>
  rules.find(({ match }) => match.test(path))?.layer ?? 'other'

/** What kind of UI file a path stands for. */
export function uiKind(_path: string): UiKind {
  return 'component'
}
