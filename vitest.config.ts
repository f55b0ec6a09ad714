import { defineConfig } from 'vitest/config'
import { LongFilesFirst } from './tests/support/sequencer.ts'

// Workers are shared between files (ten times faster), so modules keep no changing state at their top level.
const shared = {
  pool: 'threads',
  isolate: false,
  restoreMocks: true,
  unstubGlobals: true,
  unstubEnvs: true,
  testTimeout: 60_000,
  hookTimeout: 60_000,
  // For a busy machine, as in `tests/support/patience.ts`.
  expect: { poll: { timeout: 20_000 } },
  setupFiles: ['tests/support/setup.ts'],
} as const

const untilStalled = {
  runner: './tests/support/journey-runner.ts',
  // Only an endless loop gets on for so long.
  testTimeout: 1_200_000,
  hookTimeout: 120_000,
} as const

const journeys = {
  ...untilStalled,
  pool: 'forks',
  // Each journey runs a browser with a software GPU: after the unit tests, and a few at a time.
  sequence: { groupOrder: 1 },
  maxWorkers: 5,
  expect: { poll: { timeout: 60_000, interval: 100 } },
} as const

const OF_PACKAGES = 'tests/journeys/packaged*.test.ts'

export default defineConfig({
  test: {
    reporters: process.env['CI']
      ? ['dot', './tests/support/plain-reporter.ts']
      : ['default', './tests/support/plain-reporter.ts'],
    sequence: { sequencer: LongFilesFirst },
    projects: [
      {
        test: {
          ...shared,
          ...untilStalled,
          name: 'node',
          include: ['src/{shared,desktop,main,service}/**/*.test.ts', 'tests/contracts/**/*.test.ts'],
        },
      },
      { test: { ...shared, name: 'pages', environment: 'happy-dom', include: ['src/pages/**/*.test.{ts,tsx}'] } },
      {
        test: {
          ...shared,
          ...untilStalled,
          name: 'faults',
          pool: 'forks',
          include: ['tests/faults/**/*.test.ts'],
          globalSetup: ['tests/support/headless/build.ts'],
        },
      },
      {
        test: { ...journeys, name: 'app', include: ['tests/journeys/**/*.test.ts'], exclude: [OF_PACKAGES] },
      },
      {
        test: {
          ...journeys,
          name: 'packages',
          include: [OF_PACKAGES],
          globalSetup: ['tests/support/packages.ts'],
        },
      },
    ],
  },
})
