import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    globalSetup: 'test/support/build.ts',
    setupFiles: 'test/support/own-home.ts',
    projects: [
      {
        extends: true,
        test: { name: 'unit', include: ['{bin,common,src,ui,desktop}/**/*.test.ts'], testTimeout: 20_000 },
      },
      // A whole engine, and a browser on it.
      { extends: true, test: { name: 'end to end', include: ['test/**/*.test.ts'], testTimeout: 60_000 } },
    ],
  },
})
