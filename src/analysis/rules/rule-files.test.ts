import { expect, test } from 'vitest'
import { RULE_FILES, rulesOf } from './rule-files.ts'

const TEXT = `- Written before any heading
# Code
- Log with logger
- No!
  12. Use the orders service
\`\`\`bash
- not a rule at all
\`\`\`quillmap
## Data
\`\`\` quillmap
{"agentCommand":"a"}
\`\`\`
\`\`\`json
{"agentCommand":"b"}
\`\`\`
\`\`\`quillmap
{"agentCommand":
\`\`\`
* Never write raw SQL
\`\`\`quillmap
{"agentCommand":"c"}
`

test.each([TEXT, TEXT.replaceAll('\n', '\r\n')])(
  'reads rules with their headings, and only blocks that are closed',
  (text) => {
    const { rules, blocks } = rulesOf(['AGENTS.md', 'README.md'], () => text)
    expect(rules.map(({ line, section, text }) => [line, section, text])).toEqual([
      [1, '', 'Written before any heading'],
      [3, 'Code', 'Log with logger'],
      [5, 'Code', 'Use the orders service'],
      [19, 'Data', 'Never write raw SQL'],
    ])
    expect(blocks).toEqual([{ agentCommand: 'a' }])
  },
)

test('recognizes the files that contain rules', () => {
  const paths = [
    'packages/api/AGENTS.md',
    '.cursor/rules/db.mdc',
    'packages/api/CLAUDE.md',
    'docs/guide.md',
    'claude.md',
  ]
  expect(paths.filter((path) => RULE_FILES.test(path))).toEqual([
    'packages/api/AGENTS.md',
    '.cursor/rules/db.mdc',
    'claude.md',
  ])
})
