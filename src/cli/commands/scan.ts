import type { Atlas, Convention } from '../../../common/records/atlas.ts'
import { scan } from '../../analysis/atlas/scan.ts'
import type { Args } from '../arguments/args.ts'
import { repoArg } from '../arguments/repo-arg.ts'

export function printAtlas(args: Args): void {
  const atlas = scan(repoArg(args), { force: args.flags.has('force') })
  console.log(args.flags.has('json') ? JSON.stringify(atlas, null, 2) : atlasText(atlas))
}

export function atlasText({ repo, head, files, ms, stack, tables, dataAccess, graphql, conventions }: Atlas): string {
  const names = (list: readonly { name: string }[]) => list.map(({ name }) => name).join(', ')
  const ways = dataAccess?.variants.map(({ label }) => label).join(' / ')
  return [
    `${repo} @ ${head.slice(0, 8)} — ${files.total} files (${ms} ms)`,
    `Stack:   ${names(stack)}`,
    `Tables:  ${names(tables) || 'none found'}`,
    ...(dataAccess ? [`DB access: ${dataAccess.established ?? `mixed: ${ways}`}`] : []),
    `GraphQL: ${graphql.queries.length} queries, ${graphql.mutations.length} mutations`,
    ...conventions.map(conventionLine),
  ].join('\n')
}

function conventionLine({ label, established, rules }: Convention): string {
  const way = established ? `established: ${established}` : 'mixed'
  const files = [...new Set(rules.map(({ file }) => file))].join(', ')
  const spoken = rules.length > 0 ? `  (${rules.length} ${rules.length > 1 ? 'rules' : 'rule'} in ${files})` : ''
  return `  ${label.padEnd(20)} ${way}${spoken}`
}
