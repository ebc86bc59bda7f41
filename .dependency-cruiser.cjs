// The floors of the house, from the ground up: who may import whom. A room of the engine knows the rooms
// that stand above its own line here, and common/; rooms on one line don't know each other.
const FLOORS = [
  ['base'],
  ['git'],
  ['packs', 'account'],
  ['analysis', 'comments'],
  ['work', 'browser'],
  ['agents'],
  ['ai'],
  ['server'],
  ['cli'],
]

const rule = (name, from, to) => ({ name, severity: 'error', from, to })
const notTests = '\\.test\\.tsx?$'

const engine = FLOORS.flatMap((rooms, floor) =>
  rooms.map((room) => {
    const beyond = FLOORS.slice(floor)
      .flat()
      .filter((other) => other !== room)
      .join('|')
    const to = { path: `^(src/(${beyond})|ui|desktop|bin)/` }
    return rule(`src/${room} knows only the floors under it`, { path: `^src/${room}/` }, to)
  }),
)

const page = [
  rule('ui/kit knows only common', { path: '^ui/kit/' }, { path: '^ui/', pathNot: '^ui/kit/' }),
  rule('ui/core knows kit and common', { path: '^ui/core/' }, { path: '^ui/', pathNot: '^ui/(core|kit)/' }),
  ...['shell', 'review', 'aids'].map((room) =>
    rule(
      `ui/${room} reaches other rooms through core/ports`,
      { path: `^ui/${room}/` },
      {
        path: '^ui/',
        pathNot: `^ui/(${room}|core|kit)/`,
      },
    ),
  ),
  rule('the page knows no engine', { path: '^ui/', pathNot: notTests }, { path: '^(src|bin|desktop|test|scripts)/' }),
]

module.exports = {
  forbidden: [
    rule('no import circles', {}, { circular: true }),
    rule('common stands alone', { path: '^common/', pathNot: notTests }, { pathNot: '^common/' }),
    ...engine,
    ...page,
    rule(
      'the desktop app knows only common',
      { path: '^desktop/', pathNot: notTests },
      {
        path: '^(src|bin|ui|test|scripts)/',
      },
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
    exclude: { path: '^(dist|quillmap-demo)' },
    enhancedResolveOptions: {
      extensions: ['.ts', '.tsx', '.js', '.mjs'],
      exportsFields: ['exports'],
      conditionNames: ['import', 'node'],
    },
  },
}
