import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    globalSetup: 'test/support/build.ts',
    setupFiles: 'test/support/own-home.ts',
    // Each test file starts programs of its own; as many files as processors would starve one another.
    maxWorkers: '50%',
    // Engines and commands talk a lot: it matters when a test fails.
    silent: 'passed-only',
    // Programs start slowly on a busy machine; a wait that comes true ends at once.
    expect: { poll: { timeout: 30_000 } },
    projects: [
      {
        extends: true,
        test: { name: 'unit', include: ['{bin,common,src,ui,desktop}/**/*.test.ts'], testTimeout: 60_000 },
      },
      // A whole engine, and a browser on it.
      { extends: true, test: { name: 'end to end', include: ['test/**/*.test.ts'], testTimeout: 60_000 } },
    ],
  },
})
