import type { Pack } from '../../contract.ts'

export const react: Pack = {
  id: 'typescript/ui/react',
  name: 'React, Vue and Svelte',
  libraries: { react: ['React', 'ui'], vue: ['Vue', 'ui'], svelte: ['Svelte', 'ui'] },
  // Hooks and stores belong to the UI, wherever their files are.
  roles: [
    {
      layer: 'ui',
      imports:
        /^(react(-dom|-router|-router-dom)?|vue(-router)?|svelte(\/.*)?|@tanstack\/react-query|swr|@apollo\/client)$/,
    },
  ],
}
