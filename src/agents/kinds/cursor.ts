import { homedir } from 'node:os'
import { join } from 'node:path'
import { textOrNone } from '../../../common/json-values.ts'
import type { AgentAdapter } from './contract.ts'

export const cursor: AgentAdapter = {
  program: 'cursor-agent',
  app: 'Cursor.app',
  hooks: {
    file: () => join(homedir(), '.cursor/hooks.json'),
    events: { beforeSubmitPrompt: 'prompt', afterFileEdit: 'edit', stop: 'stop' },
    entry: (command) => ({ command }),
    extra: { version: 1 },
    editedFile: ({ file_path: file }) => textOrNone(file),
    answer: (event, prompt) => JSON.stringify(event === 'stop' && prompt ? { followup_message: prompt } : {}),
  },
  browser: { file: () => join(homedir(), '.cursor/mcp.json'), written: 'json' },
}
