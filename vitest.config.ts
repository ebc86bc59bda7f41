import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    globalSetup: 'test/support/build.ts',
    setupFiles: 'test/support/own-home.ts',
    // Each test file starts its own programs, so one file per processor would overload the machine.
    maxWorkers: '50%',
    // Engines and commands print a lot, which is only of interest if a test fails.
    silent: 'passed-only',
    // Programs start slowly on a busy machine. Polling ends as soon as the condition is met.
    expect: { poll: { timeout: 30_000 } },
    projects: [
      {
        extends: true,
        test: { name: 'unit', include: ['{bin,common,src,ui,desktop}/**/*.test.ts'], testTimeout: 60_000 },
      },
      // Tests with a complete engine, often with a browser.
      { extends: true, test: { name: 'end to end', include: ['test/**/*.test.ts'], testTimeout: 60_000 } },
    ],
  },
})
