// The layers of the codebase, from the bottom up. A folder may import from common/ and from the folders in the lines
// above its own, but not from others in its own line. Modules next to the folders belong to the layer on top of them,
// unless a line lists them.
const LAYERS = {
  src: ['base', 'git', 'packs account', 'analysis comments', 'work browser', 'agents', 'ai', 'server', 'cli'],
  'src/base': [
    'serialize.ts', // running jobs one after the other
    'files', // paths, and atomic writes
    'programs', // starting programs, and finding running ones
    'state', // the state folder, settings, and JSON files that several processes write
  ],
  'src/git': [
    'run', // running git
    'worktree', // the folders and settings of a worktree, and our files in it
    'history', // branches, commits, origin
    'files', // the content of files, now and in a commit
    'changes', // diffs
  ],
  'src/packs': [
    'example-contract.ts',
    'contract.ts example-text.ts',
    'shared example-app.ts',
    'program',
    'typescript python go',
  ],
  'src/account': ['sign-in usage'],
  'src/analysis': [
    'text', // parsing lines of code
    'rules', // the rules of the packs and of a repository
    'reading', // the change, and the roles of its files
    'effects', // side effects
    'habits', // the repository's habits
    'atlas', // the whole repository
    'calls', // which function calls which
    'impact', // unchanged files that the change affects
    'entries', // entry points, such as routes and jobs
  ],
  'src/work': [
    'change', // the state of a single change
    'watch', // file events
    'bases', // the commit with which a worktree is compared
    'queue', // scheduling analyses
    'review', // review checkouts
    'check', // checking worktrees for changes
  ],
  'src/browser': [
    'ports.ts', // the browser's ports
    'holder', // the process that owns the browser
    'program tabs view', // the installed browser; its tabs, and the changes that they belong to; the live view
    'proxy pointing', // the agents' connection to the browser; the element at a point
  ],
  'src/agents': [
    'kinds', // one adapter for each kind of agent
    'connect', // our entries in the agents' settings
    'runs', // starting agents
    'transcripts', // reading conversations
    'delivery', // sending comments
  ],
  'src/ai': [
    'models', // the models' providers, and all requests to them
    'files prompts', // the kinds and the order of a change's files; the content of prompts
    'cache',
    'checks', // validating answers
    'story', // from here on: writing the texts
    'walks',
    'risks',
  ],
  'src/ai/risks': ['code'],
  'src/server': [
    'context', // shared by the routes: access control, events, the list of changes
    'requests', // reading requests, and answering them
    'pages upkeep routes', // upkeep: the engine's periodic jobs
  ],
  'src/cli': ['clean-output.ts', 'arguments', 'commands'],
  ui: ['kit', 'text', 'core', 'review', 'aids', 'shell', 'commands'],
  'ui/kit': ['markup', 'pieces'],
  'ui/core': ['state', 'layers change', 'engine'],
  'ui/review': [
    'higher-layers.ts flow', // flow: which routes, effects and files belong together
    'model', // what is open and selected
    'parts diff', // rows that several views share; the lines of a diff
    'embeds', // code references and images in texts
    'lines', // selected lines
    'talk', // comments and replies
    'issues', // findings about the repository's habits
    'detail', // definitions, usages, schemas and flows
    'attention', // suggestions for what to review next
    'code', // from here on: the views
    'map',
    'pane',
  ],
  'ui/review/talk': ['sending', 'cards'],
  'ui/review/map': ['layout', 'drawing'],
  'ui/review/pane': ['overview find'],
  'ui/aids': [
    'higher-layers.ts impacts', // impacts: unchanged files that the change affects
    'setup account',
    'ai-source browser', // the model that writes the AI texts; the agents' browser
    'story', // the summary above the map
    'explain risks notes feedback', // notes: comments on pages in the agents' browser
    'walks', // walkthroughs
    'verdicts settings', // verdicts: what the user decides about risks
    'fixtures',
  ],
  'ui/aids/browser': ['stream'],
  'ui/aids/notes': ['places'],
  'ui/aids/setup': ['setup-info.ts state.ts', 'agents'],
  'ui/aids/walks': ['walking', 'share', 'views'],
  'ui/shell': [
    'open', // opening a change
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
    'shell', // the interface to Electron, and the app's preferences
    'engine updates',
  ],
}

const rule = (name, from, to) => ({ name, severity: 'error', from, to })
const pathOf = (name) => (name.endsWith('.ts') ? `${name}$` : `${name}/`)
const notTests = '\\.test\\.tsx?$'

const layers = Object.entries(LAYERS).flatMap(([parent, lines]) =>
  lines.flatMap((line, index) =>
    line.split(' ').map((folder) => {
      const allowed = [...lines.slice(0, index).flatMap((lower) => lower.split(' ')), folder].map(pathOf).join('|')
      return rule(
        `${parent}/${folder} imports only from lower layers`,
        { path: `^${parent}/${pathOf(folder)}`, pathNot: notTests },
        { path: `^${parent}/`, pathNot: `^${parent}/(${allowed})` },
      )
    }),
  ),
)

module.exports = {
  forbidden: [
    rule('no import cycles', {}, { circular: true }),
    rule('common imports only from common', { path: '^common/', pathNot: notTests }, { pathNot: '^common/' }),
    ...layers,
    rule('the engine imports no other program', { path: '^src/', pathNot: notTests }, { path: '^(ui|desktop|bin)/' }),
    rule('the page imports no other program', { path: '^ui/', pathNot: notTests }, { path: '^(src|bin|desktop)/' }),
    rule(
      'the desktop app imports only from common and src/base',
      { path: '^desktop/', pathNot: notTests },
      { path: '^(src|bin|ui)/', pathNot: '^src/base/' },
    ),
    rule(
      'programs import no tests or scripts',
      { path: '^(bin|common|src|ui|desktop)/', pathNot: notTests },
      {
        path: '^(test|scripts)/|\\.test\\.tsx?$',
      },
    ),
    rule('imports exist', {}, { couldNotResolve: true }),
  ],
  options: {
    parser: 'swc',
    // Type imports count as well, because they also make a folder depend on another one.
    tsPreCompilationDeps: true,
    // The parser can't read JSX, so the imports of components aren't checked, only who imports them.
    doNotFollow: { path: 'node_modules|\\.tsx$' },
    exclude: { path: '^(desktop/)?dist/|^quillmap-demo' },
    enhancedResolveOptions: {
      extensions: ['.ts', '.tsx', '.js', '.mjs'],
      exportsFields: ['exports'],
      conditionNames: ['import', 'node'],
    },
  },
}
