// The floors of the house, from the ground up: who may import whom. A folder knows those above its own line here, and
// common/; folders on one line don't know each other. Modules beside the folders stand on top of them, unless a line names
// them.
const FLOORS = {
  src: ['base', 'git', 'packs account', 'analysis comments', 'work browser', 'agents', 'ai', 'server', 'cli'],
  'src/base': ['files', 'programs', 'state'],
  'src/git': ['run', 'worktree', 'history', 'files', 'changes'],
  'src/packs': ['example-contract.ts', 'contract.ts example-text.ts', 'shared example-app.ts', 'typescript python go'],
  'src/account': ['sign-in usage'],
  'src/analysis': ['text', 'rules', 'reading', 'effects', 'habits', 'atlas', 'calls', 'entries'],
  'src/work': ['session', 'watch', 'bases', 'queue', 'review', 'check'],
  'src/browser': ['program tabs view', 'proxy pointing'],
  'src/agents': ['connect', 'runs', 'transcripts', 'delivery'],
  'src/ai': ['models', 'files prompts', 'cache', 'checks', 'story', 'walks', 'risks'],
  'src/ai/risks': ['code'],
  'src/server': ['context', 'requests', 'pages upkeep routes'],
  'src/cli': ['arguments', 'commands'],
  ui: ['kit', 'text', 'core', 'review', 'aids', 'shell', 'commands'],
  'ui/kit': ['markup', 'pieces'],
  'ui/core': ['state', 'layers change', 'engine'],
  'ui/review': [
    'upstairs.ts flow',
    'model',
    'parts diff',
    'embeds',
    'lines',
    'talk',
    'issues',
    'detail',
    'attention',
    'code',
    'map',
    'pane',
  ],
  'ui/aids': [
    'upstairs.ts impacts',
    'setup account',
    'ai-source browser',
    'story',
    'explain risks notes feedback',
    'walks',
    'verdicts settings',
    'fixtures',
  ],
  'ui/shell': ['open', 'codebase layout notices project', 'changes', 'files', 'header'],
  'ui/review/talk': ['sending', 'cards'],
  'ui/review/map': ['layout', 'drawing'],
  'ui/review/pane': ['overview find'],
  'ui/aids/browser': ['stream'],
  'ui/aids/notes': ['places'],
  'ui/aids/setup': ['setup-info.ts state.ts', 'agents'],
  'ui/aids/walks': ['walking', 'share', 'views'],
  'ui/shell/files': ['tree steps'],
  'ui/shell/codebase': ['cards'],
  'ui/commands': ['keys', 'moves palette'],
  'ui/commands/palette': ['groups'],
  desktop: ['shell', 'engine updates'],
}

const rule = (name, from, to) => ({ name, severity: 'error', from, to })
const pathOf = (name) => (name.endsWith('.ts') ? `${name}$` : `${name}/`)
const notTests = '\\.test\\.tsx?$'

const floors = Object.entries(FLOORS).flatMap(([place, lines]) =>
  lines.flatMap((line, floor) =>
    line.split(' ').map((folder) => {
      const known = [...lines.slice(0, floor).flatMap((under) => under.split(' ')), folder].map(pathOf).join('|')
      return rule(
        `${place}/${folder} knows only the floors under it`,
        { path: `^${place}/${pathOf(folder)}`, pathNot: notTests },
        { path: `^${place}/`, pathNot: `^${place}/(${known})` },
      )
    }),
  ),
)

module.exports = {
  forbidden: [
    rule('no import circles', {}, { circular: true }),
    rule('common stands alone', { path: '^common/', pathNot: notTests }, { pathNot: '^common/' }),
    ...floors,
    rule('the engine knows no page', { path: '^src/', pathNot: notTests }, { path: '^(ui|desktop|bin)/' }),
    rule('the page knows no engine', { path: '^ui/', pathNot: notTests }, { path: '^(src|bin|desktop)/' }),
    rule(
      'the desktop app knows only common and the ground floor',
      { path: '^desktop/', pathNot: notTests },
      { path: '^(src|bin|ui)/', pathNot: '^src/base/' },
    ),
    rule(
      'programs know no tests',
      { path: '^(bin|common|src|ui|desktop)/', pathNot: notTests },
      {
        path: '^(test|scripts)/|\\.test\\.tsx?$',
      },
    ),
    rule('imports lead somewhere', {}, { couldNotResolve: true }),
  ],
  options: {
    parser: 'swc',
    // Imports of types count too: they are how rooms come to know each other.
    tsPreCompilationDeps: true,
    // Markup in code can't be read here: of components only who imports them is checked.
    doNotFollow: { path: 'node_modules|\\.tsx$' },
    exclude: { path: '^(desktop/)?dist/|^quillmap-demo' },
    enhancedResolveOptions: {
      extensions: ['.ts', '.tsx', '.js', '.mjs'],
      exportsFields: ['exports'],
      conditionNames: ['import', 'node'],
    },
  },
}
