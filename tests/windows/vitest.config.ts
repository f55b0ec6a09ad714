import { defineConfig } from 'vitest/config'

/** Runs on Windows, or under Wine: the installed program, and what deals with files there. */
export default defineConfig({
  test: {
    root: '.',
    include: [
      'tests/windows/**/*.test.ts',
      'src/main/platform/files/**/*.test.ts',
      'src/main/storage/projects/**/*.test.ts',
      'src/main/updates/**/*.test.ts',
      'src/shared/updates/**/*.test.ts',
    ],
    pool: 'threads',
    isolate: false,
    restoreMocks: true,
    unstubGlobals: true,
    unstubEnvs: true,
    testTimeout: 120_000,
    setupFiles: ['tests/windows/without-links.ts', 'tests/support/setup.ts'],
    reporters: ['dot', './tests/support/plain-reporter.ts'],
  },
})
