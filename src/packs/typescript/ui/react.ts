import type { Pack } from '../../contract.ts'

export const react: Pack = {
  id: 'typescript/ui/react',
  name: 'React, Vue, Svelte and Lit',
  libraries: { react: ['React', 'ui'], vue: ['Vue', 'ui'], svelte: ['Svelte', 'ui'], lit: ['Lit', 'ui'] },
  // Hooks and stores belong to the UI, wherever their files are.
  roles: [
    { layer: 'ui', registers: /@customElement\(|\bcustomElements\.define\(/ },
    {
      layer: 'ui',
      imports:
        /^(?:(?:@tanstack\/)?(?:react|vue|svelte)[-/].+|vue|svelte|swr|@apollo\/client|@reduxjs\/toolkit|mobx|pinia|recoil|redux|vuex|(?:jotai|nanostores|zustand)(?:\/.+)?)$/,
    },
    // Helpers of components, such as a list of dialogs
    { layer: 'ui', imports: /(?:^|\/)components\/(?!.*e?mail)(?:.+\/)?[A-Z]\w+$|\.(?:svelte|vue)$/ },
    // Editors
    {
      layer: 'ui',
      imports: /^(?:@codemirror|@lexical|@tiptap|prosemirror-\w+|slate)(?:\/.+|$)/,
    },
    // Servers use its function `cache`.
    { layer: 'ui', imports: /^react$/, uses: /\buse[A-Z]|\bcreate(?:Context|Element)\b|[cC]omponent|forwardRef/ },
  ],
}
