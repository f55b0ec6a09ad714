/*
 * Makes complete, frozen storage settings from a stored value. Both locations go through the same
 * path check before their confirmed flags are set, since a flag counts for nothing without a
 * usable path; the cache size is judged by itself.
 */
import { asRecord, isOneOf, trimmedText } from '#shared/kit/values.ts'

export const STORAGE_SETTINGS_SCHEMA = 'tessary-storage-settings-v1'
export const CACHE_MIN_BYTES = 64 * 1024 * 1024
export const CACHE_MAX_BYTES = 2 * 1024 * 1024 * 1024
export const CACHE_DEFAULT_BYTES = 256 * 1024 * 1024

const RESTART_REASONS = ['', 'personal-root', 'cache-root', 'both'] as const

/** Where personal canvases and the cache live. A location counts only when it is confirmed. */
export interface StorageSettings {
  readonly schema: typeof STORAGE_SETTINGS_SCHEMA
  readonly personalCanvasRoot: string
  readonly personalCanvasRootConfirmed: boolean
  readonly cacheRoot: string
  readonly cacheRootConfirmed: boolean
  readonly cacheMaxBytes: number
  /** The locations whose move is committed but not yet verified after a restart. */
  readonly pendingRestartReason: (typeof RESTART_REASONS)[number]
}

/** The system's path rules: `node:path` has this form. */
export interface PathRules {
  readonly isAbsolute: (path: string) => boolean
  readonly resolve: (path: string) => string
}

export const DEFAULT_STORAGE_SETTINGS: StorageSettings = Object.freeze({
  schema: STORAGE_SETTINGS_SCHEMA,
  personalCanvasRoot: '',
  personalCanvasRootConfirmed: false,
  cacheRoot: '',
  cacheRootConfirmed: false,
  cacheMaxBytes: CACHE_DEFAULT_BYTES,
  pendingRestartReason: '',
})

/**
 * Gives empty text for a relative path: resolving it would tie the location to the folder that the
 * program was started in.
 */
function absolutePath(value: unknown, paths: PathRules): string {
  const path = trimmedText(value)
  return paths.isAbsolute(path) ? paths.resolve(path) : ''
}

function cacheSize(value: unknown): number {
  // Numeric text is taken as well. Other types are kept from Number, which would read the array
  // [67108864] as a size.
  const bytes = typeof value === 'string' || typeof value === 'number' ? Number(value) : NaN
  const fits = Number.isSafeInteger(bytes) && bytes >= CACHE_MIN_BYTES && bytes <= CACHE_MAX_BYTES
  // A size out of range gives the default, not the nearest limit: 3 GiB becomes 256 MiB, not 2
  // GiB.
  return fits ? bytes : CACHE_DEFAULT_BYTES
}

export function normalizeStorageSettings(value: unknown, paths: PathRules): StorageSettings {
  const stored = asRecord(value)
  const personalCanvasRoot = absolutePath(stored.personalCanvasRoot, paths)
  const cacheRoot = absolutePath(stored.cacheRoot, paths)
  // With a relative cacheRoot the path becomes '' and its flag false, even when true was stored.
  return Object.freeze({
    schema: STORAGE_SETTINGS_SCHEMA,
    personalCanvasRoot,
    personalCanvasRootConfirmed: stored.personalCanvasRootConfirmed === true && personalCanvasRoot !== '',
    cacheRoot,
    cacheRootConfirmed: stored.cacheRootConfirmed === true && cacheRoot !== '',
    cacheMaxBytes: cacheSize(stored.cacheMaxBytes),
    pendingRestartReason: isOneOf(stored.pendingRestartReason, RESTART_REASONS) ? stored.pendingRestartReason : '',
  })
}
