/**
 * Converts `{id:[0-9]{2}}`, `:id([0-9]+)`, `:id<int>` and `<id>` to `:id`, also if the name is from another file, and
 * `{rest...}` and `{rest:*}` to `*`. `{$}` only marks the end of a path.
 */
export const withParameters = (path: string) =>
  path
    .replace(/(?<=.)\/\{\$\}$|\{\$\}$/, '')
    .replace(/\{(?:\*\*|[\w-]+(?:\.\.\.|:\s*\.?[*+]))\}$/, '*')
    .replace(/(:\w+)<[^<>]*>/g, '$1')
    .replace(/<(\w+)(?::[^<>]*)?>/g, ':$1')
    .replace(/\^?(:\w+)\((?:[^()]|\([^()]*\))*\)\$?/g, '$1')
    .replace(/\{([\w-]+|\|[\w.]+\|)(\??)(?:[:.](?:[^{}]|\{[^{}]*\})*)?\}/g, ':$1$2')
