/*
 * Tests the start admission against journals on disk, from the first preparation through repeats
 * and conflicts to a damaged record. Each test works in a temporary folder of its own, because all
 * of them use the same identity, and a record is found by the scope of that identity. The
 * descriptors differ only in prompt and catalogue version, which is enough to change the outcome.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { createJournal } from '#main/platform/files/journal.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { RUN } from '../../records/runs/testing.ts'
import { emptyState } from '../schema/run-state.ts'
import { CATALOG_V2 } from '../schema/catalog-binding.ts'
import { cleanIdentity } from '../schema/identity.ts'
import type { ProviderProcessRunState, ProviderStartDescriptor } from '../types.ts'
import { createAssistantProviderStartAdmissionV2 } from './start-admission.ts'

const IDENTITY = cleanIdentity({
  scope: RUN,
  requestId: 'request',
  clientRunId: 'client-run',
  requestDigest: 'a'.repeat(64),
  capability: { protocol: 'provider-stream-v1', reasoning: 'summary', answerStreaming: true, toolEvents: true },
  createdAt: 1000,
})
/**
 * A partial descriptor behind a cast. Having no toolCatalogVersion, it counts as one of the first
 * catalogue.
 */
const START = { prompt: '画海' } as ProviderStartDescriptor
const START_V2 = { ...START, toolCatalogVersion: CATALOG_V2 } as const
const PREPARED: ProviderProcessRunState = { ...emptyState(), identity: IDENTITY, phase: 'prepared', tools: [] }
/**
 * Same catalogue, other prompt, so the proofs differ in descriptorDigest alone.
 */
const CHANGED = { ...START_V2, prompt: '画山' }

it('a start is admitted once, and written again only while nothing was sent', async () => {
  const root = temporaryFolder()
  const admission = createAssistantProviderStartAdmissionV2(root)
  await admission.prepare(IDENTITY, START_V2)
  // The repeat finds an equal proof and resolves without appending a second record, which the next
  // read would refuse.
  await admission.prepare(IDENTITY, START_V2)
  const conflict = { code: 'ASSISTANT_PROVIDER_PROCESS_RUN_STORE_IDENTITY_CONFLICT' }
  await expect(admission.prepare(IDENTITY, CHANGED)).rejects.toMatchObject(conflict)
  // Refused while the new proof is being built, before any comparison, yet with the same code as a
  // changed prompt.
  await expect(admission.prepare(IDENTITY, START)).rejects.toMatchObject(conflict)
  expect(await admission.assertRecoverable(IDENTITY, START_V2, PREPARED)).toBe(true)
  await expect(admission.assertRecoverable(IDENTITY, CHANGED, PREPARED)).rejects.toMatchObject(conflict)
  // Each of these alone ends the untouched state: a count of 1 instead of 0, a run id that is no
  // longer empty, a phase other than 'prepared'.
  for (const advanced of [{ startAttempts: 1 }, { providerRunId: 'cloud-1' }, { phase: 'streaming' }]) {
    const state = { ...PREPARED, ...advanced }
    await expect(admission.assertRecoverable(IDENTITY, START_V2, state)).rejects.toMatchObject(conflict)
  }
})

it('a run with the first catalogue leaves nothing behind', async () => {
  const root = temporaryFolder()
  const admission = createAssistantProviderStartAdmissionV2(root)
  await admission.prepare(IDENTITY, START)
  expect(await admission.assertRecoverable(IDENTITY, START, PREPARED)).toBe(false)
  // Neither the preparation nor the two reads may create the admissions folder.
  expect(readdirSync(root)).toEqual([])
  await expect(admission.assertRecoverable(IDENTITY, START_V2, PREPARED)).rejects.toThrow('differs from its durable')
})

it('an admission of another time is damaged', async () => {
  const ownedRoot = temporaryFolder()
  const owner = scopeDigest(IDENTITY.scope)
  // Has to match the place and journal name that the admission itself uses; otherwise it would
  // find no record and admit the start.
  const place = { relativeDirectory: join('provider-process-start-admissions', owner), scopeDigest: owner } as const
  const journal = createJournal({ ownedRoot, ...place, journal: 'provider-start-admission', store: 'run' })
  const payload = {
    toolCatalogVersion: START_V2.toolCatalogVersion,
    identity: IDENTITY,
    descriptorDigest: 'a'.repeat(64),
  }
  // The identity was created at 1000 and the record says 1. Reading stops at that difference, so
  // the made-up digest is not reached.
  await journal.appendCurrentVerified({ kind: 'provider-start-admitted-v2', payload, occurredAt: 1 })
  await expect(createAssistantProviderStartAdmissionV2(ownedRoot).prepare(IDENTITY, START_V2)).rejects.toMatchObject({
    code: 'ASSISTANT_PROVIDER_PROCESS_RUN_STORE_TAIL_INVALID',
  })
})
