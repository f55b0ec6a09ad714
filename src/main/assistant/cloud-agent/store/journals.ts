/*
 * Maps a run, and optionally a generation and its key, to the journal where its records lie.
 * Routes are made on demand and remembered, so asking again for the same place gives the same
 * frozen object and the same journal.
 */
import { join } from 'node:path'
import { digest } from '#shared/kit/canonical-json.ts'
import { type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { createJournal, type JournalOptions, type RuntimeJournal } from '#main/platform/files/journal.ts'
import { linkStatusIfPresent } from '#main/platform/files/paths.ts'
import type { RoutedRun } from '../types.ts'

/** Of runs that were written before generations had keys. */
export const LEGACY_GENERATION_KEY = 'legacy-v1'

export interface JournalFolder {
  readonly rootDirectory: string
  readonly folder: string
  readonly journal: string
  readonly faults?: JournalOptions['faults']
  readonly validateRecoveryRecords?: (
    route: RoutedRun,
    records: Parameters<NonNullable<JournalOptions['validateRecoveryRecords']>>[0],
  ) => unknown
}

export type JournalRoutes = (scope: RunScope, generation?: number, generationKey?: string) => RoutedRun

/** Reading makes no journal: most runs of a folder never were on the service. */
function openJournal(options: JournalOptions): RuntimeJournal {
  const journal = createJournal(options)
  const file = join(options.ownedRoot, options.relativeDirectory, `${options.journal}-000001.jsonl`)
  // Looks for the journal's first file and answers with an empty list if it is not there. The
  // check is made on each call, so records are seen as soon as a write has made the file.
  const readAllRecovered = async () => (linkStatusIfPresent(file) ? journal.readAllRecovered() : [])
  return Object.freeze({ ...journal, readAllRecovered })
}

/** One journal for each run, and below it one for each further model call of that run. */
export function createJournalRoutes(options: JournalFolder): JournalRoutes {
  const { rootDirectory, folder, journal, faults, validateRecoveryRecords } = options
  const routes = new Map<string, RoutedRun>()

  return (scope, generation = 1, generationKey = LEGACY_GENERATION_KEY) => {
    const ownerDigest = scopeDigest(scope)
    const place = digest('assistant-provider-process-generation-path-v1', { ownerDigest, generation, generationKey })
    const key = `${ownerDigest}:${generation}:${place}`
    const known = routes.get(key)
    if (known) return known
    // Generation 1 lies directly in the run's folder and its key has no part in the path, so keyed
    // and legacy callers find the same records. Generation 2 lies in generations/2- followed by 32
    // characters of the digest, where another key means another folder.
    const further = generation === 1 ? '' : `/generations/${generation}-${place.slice(0, 32)}`
    const route: RoutedRun = Object.freeze({
      journal: openJournal({
        ownedRoot: rootDirectory,
        relativeDirectory: `${folder}/${ownerDigest}${further}`,
        journal,
        store: 'run',
        scopeDigest: ownerDigest,
        ...(faults && { faults }),
        ...(validateRecoveryRecords && {
          // route is still being built at this point; the callback may use it only because it runs
          // later, once the constant is set.
          validateRecoveryRecords: (records) => validateRecoveryRecords(route, records),
        }),
      }),
      ownerDigest,
      scope,
      generation,
      generationKey,
    })
    routes.set(key, route)
    return route
  }
}
