/** Remove these tags with their content, which is meant for programs. */
const WHOLE = ['automation_id', 'decision']
const TAG = /<\/?(?:heartbeat|message|decision|automation_id)(?:\s[^<>]*)?>/g

/** Returns an agent's text without the tags that are meant for programs. */
export function stripAgentTags(text: string): string {
  const said = text.includes('<') ? WHOLE.reduce(withoutElements, text).replace(TAG, '') : text
  return said.replace(/\n{3,}/g, '\n\n').trim()
}

function withoutElements(text: string, name: string): string {
  const open = new RegExp(`<${name}(?:\\s[^<>]*)?>`, 'g')
  const close = `</${name}>`
  let rest = ''
  let at = 0
  for (let found = open.exec(text); found; found = open.exec(text)) {
    const end = text.indexOf(close, open.lastIndex)
    if (end < 0) break
    rest += text.slice(at, found.index)
    at = open.lastIndex = end + close.length
  }
  return rest + text.slice(at)
}
