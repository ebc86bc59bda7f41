// The floors of the house, from the ground up: who may import whom. A folder knows those above its own line here, and
// common/; folders on one line don't know each other. Modules beside the folders stand on top of them, unless a line names
// them.
const FLOORS = {
  src: ['base', 'git', 'packs account', 'analysis comments', 'work browser', 'agents', 'ai', 'server', 'cli'],
  'src/base': [
    'files', // paths, and files written whole
    'programs', // starting programs, and seeing what runs
    'state', // the state folder, settings, JSON files that several processes write
  ],
  'src/git': [
    'run', // the one way to run git
    'worktree', // where a worktree lies, how it is set up, what we keep in it
    'history', // branches, commits, origin
    'files', // what files hold, now and in a commit
    'changes', // what differs
  ],
  'src/packs': ['example-contract.ts', 'contract.ts example-text.ts', 'shared example-app.ts', 'typescript python go'],
  'src/account': ['sign-in usage'],
  'src/analysis': [
    'text', // what lines of code say
    'rules', // those of the packs and of one repository
    'reading', // the change, and what is found in its files
    'effects', // writes and calls outside
    'habits', // the repository's ways
    'atlas', // the codebase
    'calls', // who calls what
    'impact', // whom the change breaks
    'entries', // routes and jobs
  ],
  'src/work': [
    'change', // the record of one change
    'watch', // hearing of edits
    'bases', // what a worktree is compared with
    'queue', // when it is analysed
    'review', // review checkouts
    'check', // looking at worktrees
  ],
  'src/browser': [
    'ports.ts', // where the browser is reached
    'holder', // the small process between it and the engine
    'program tabs view', // the installed browser; the open tabs, and whose they are; watching one
    'proxy pointing', // between the browser and agents; what lies under a point
  ],
  'src/agents': [
    'kinds', // what only one agent has
    'connect', // agents' settings
    'runs', // starting agents
    'transcripts', // what they wrote
    'delivery', // what they are sent
  ],
  'src/ai': [
    'models', // who writes, and the one way to ask them
    'files prompts', // the kinds of a change's files, and their order; what a model is shown
    'cache',
    'checks', // on what was answered
    'story', // the writers from here on
    'walks',
    'risks',
  ],
  'src/ai/risks': ['code'],
  'src/server': [
    'context', // what the engine's parts share: the door, events, the list of changes
    'requests', // reading and answering them
    'pages upkeep routes', // upkeep is what the engine does by itself
  ],
  'src/cli': ['arguments', 'commands'],
  ui: ['kit', 'text', 'core', 'review', 'aids', 'shell', 'commands'],
  'ui/kit': ['markup', 'pieces'],
  'ui/core': ['state', 'layers change', 'engine'],
  'ui/review': [
    'upstairs.ts flow', // which routes, effects and files belong together
    'model', // what is open and chosen
    'parts diff', // rows that several views have; lines as they are drawn
    'embeds', // places in the code, and pictures, within texts
    'lines', // selected lines
    'talk', // conversations
    'issues', // where the change strays from the repository's ways
    'detail', // definitions, usages, schemas and flows
    'attention', // what to look at next
    'code', // the views from here on
    'map',
    'pane',
  ],
  'ui/review/talk': ['sending', 'cards'],
  'ui/review/map': ['layout', 'drawing'],
  'ui/review/pane': ['overview find'],
  'ui/aids': [
    'upstairs.ts impacts', // what the change means for unchanged files
    'setup account',
    'ai-source browser', // who writes the AI texts; the agents' browser
    'story', // the two lines above the map
    'explain risks notes feedback', // notes are those on the pages of the agents' browser
    'walks', // the way through a change
    'verdicts settings', // what the reviewer does about risks
    'fixtures',
  ],
  'ui/aids/browser': ['stream'],
  'ui/aids/notes': ['places'],
  'ui/aids/setup': ['setup-info.ts state.ts', 'agents'],
  'ui/aids/walks': ['walking', 'share', 'views'],
  'ui/shell': [
    'open', // which change is open, and how it gets there
    'codebase layout notices project',
    'changes',
    'files',
    'header',
  ],
  'ui/shell/files': ['tree steps'],
  'ui/shell/codebase': ['cards'],
  'ui/commands': ['keys', 'moves palette'],
  'ui/commands/palette': ['groups'],
  desktop: [
    'shell', // what the desktop does for the app, and the app's notes
    'engine updates',
  ],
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
