/**
 * Converts `{id:[0-9]{2}}`, `:id([0-9]+)`, `:id<int>`, `<id>` and `{rest...}` to `:id` and `:rest`, also if the name is from
 * another file. `{$}` only marks the end of a path.
 */
export const withParameters = (path: string) =>
  path
    .replace(/(?<=.)\/\{\$\}$|\{\$\}$/, '')
    .replace(/\{\*\*\}/g, '*')
    .replace(/(:\w+)<[^<>]*>/g, '$1')
    .replace(/<(\w+)(?::[^<>]*)?>/g, ':$1')
    .replace(/\^?(:\w+)\((?:[^()]|\([^()]*\))*\)\$?/g, '$1')
    .replace(/\{([\w-]+|\|[\w.]+\|)(\??)(?:[:.](?:[^{}]|\{[^{}]*\})*)?\}/g, ':$1$2')
