/*
 * Grows one journal record by record and reads the cache's counters to see how much each fold had
 * to apply. A repeated list must cost nothing, and a copied list must be folded from its start.
 */
import { expect, it } from 'vitest'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { createJournal } from '#main/platform/files/journal.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { RUN } from '../../records/runs/testing.ts'
import { fold } from '../schema/fold.ts'
import { createAssistantProviderProcessFoldPrefixV2 } from './fold-prefix.ts'
import { IDENTITY } from './testing.ts'

it('folds only what a journal has grown by, and never a list that was not verified', async () => {
  const journal = createJournal({
    ownedRoot: temporaryFolder(),
    relativeDirectory: 'run',
    journal: 'events',
    store: 'run',
    scopeDigest: scopeDigest(RUN),
  })
  const foldPrefixCache = createAssistantProviderProcessFoldPrefixV2()
  const context = { scope: RUN, generation: 1, families: [], foldPrefixCache }
  const payload = { requestId: 'request-1', kind: 'start' }
  const attempt = () => journal.appendCurrentVerified({ kind: 'provider-process-attempt', payload, occurredAt: 1 })
  await journal.appendCurrentVerified({
    kind: 'provider-process-prepared',
    payload: { identity: IDENTITY },
    occurredAt: 1,
  })
  const { records: first } = await attempt()
  expect(fold(first, context)).toMatchObject({ startAttempts: 1 })
  const { records: second } = await attempt()
  expect(fold(second, context)).toMatchObject({ startAttempts: 2 })
  // The first fold misses and applies 2 records; the second starts from that state and applies 1,
  // which makes 3.
  expect(foldPrefixCache.inspect()).toEqual({ hits: 1, misses: 1, recordsApplied: 3 })
  // What was remembered has not changed with the folds that went on from it.
  expect(fold(first, context)).toMatchObject({ startAttempts: 1 })
  expect(foldPrefixCache.inspect()).toEqual({ hits: 2, misses: 1, recordsApplied: 3 })
  // The copy holds the same record objects but is an array of its own, so it does not pass as
  // verified. All 3 records are applied again, taking the count from 3 to 6.
  expect(fold([...second], context)).toMatchObject({ startAttempts: 2 })
  expect(foldPrefixCache.inspect()).toEqual({ hits: 2, misses: 2, recordsApplied: 6 })
})
