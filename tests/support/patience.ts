import { vi } from 'vitest'

/** How long a test waits for what must come, on a machine that is busy with other things. */
const PATIENCE_MS = 20_000

// Vitest gives up after a second, and has no setting for these two.
const { waitFor, waitUntil } = vi
const patient = <Options extends object>(options: number | Options = PATIENCE_MS) =>
  typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options }
vi.waitFor = (callback, options) => waitFor(callback, patient(options))
vi.waitUntil = (callback, options) => waitUntil(callback, patient(options))
