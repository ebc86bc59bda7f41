/** A line's object. Nothing in it is certain: the format is the agents' own. */
export type Line = Record<string, unknown>

/** What was said in one line of either agent's transcript. */
export interface Message {
  role: unknown
  /** A text for each part; none when the line holds only pictures or what tools gave. */
  texts: string[]
  /** The agent goes on working after it. Its other messages are answers. */
  isRemark?: boolean
  /** Typed by the person, or given in their place: a turn begins with it. Codex tells of its turns by other lines. */
  opensTurn?: boolean
}

const COMMENT_IDS = /(?<=\[)[0-9a-f]{6}(?=\])/g

/** The object or list in a JSON text; undefined when the text isn't whole. */
export function parse(text: unknown): Line | undefined {
  try {
    return object(JSON.parse(String(text)))
  } catch {
    return undefined
  }
}

/** What people, agents and hooks said in a line; undefined when it tells of something else. */
export function messageIn(line: Line): Message | undefined {
  const [payload, message, attachment] = [line.payload, line.message, line.attachment].map(object) as [Line, Line, Line]
  if (line.type === 'response_item' && payload.type === 'message') {
    const isRemark = payload.role === 'assistant' && payload.phase === 'commentary'
    return { role: payload.role, texts: textsIn(payload.content), isRemark }
  }
  if (line.type === 'user') {
    const texts = textsIn(message.content)
    return { role: 'user', texts, opensTurn: texts.length > 0 && !line.isMeta }
  }
  if (line.type === 'assistant') {
    return { role: 'assistant', texts: textsIn(message.content), isRemark: message.stop_reason === 'tool_use' }
  }
  if (line.type === 'attachment' && attachment.type === 'hook_additional_context') {
    return { role: 'developer', texts: textsIn(attachment.content) }
  }
  return undefined
}

/** Content is a text, or a list of texts and of parts of which some have one. */
export function textsIn(content: unknown): string[] {
  return [content].flat().flatMap((part) => {
    const text = typeof part === 'string' ? part : object(part).text
    return typeof text === 'string' ? text : []
  })
}

/** The comments that a text names, each once. Every message of ours to an agent names those it is about. */
export function commentsIn(text: string): string[] {
  return [...new Set(text.match(COMMENT_IDS))]
}

export function timeOf({ timestamp }: Line): string | undefined {
  return typeof timestamp === 'string' ? timestamp : undefined
}

/** The value if it is an object, else an empty one. */
export function object(value: unknown): Line {
  return typeof value === 'object' && value !== null ? (value as Line) : {}
}
