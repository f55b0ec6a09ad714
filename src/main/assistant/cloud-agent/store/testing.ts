/*
 * Gives tests a small cloud run, a store to put it in, and journals recorded on disk to open
 * again. The identity and the start descriptor fit together, and `startRun` takes them through
 * preparation, attempt and binding. `recordJournals` copies a run's three journals into a family's
 * folder; `openRecorded` lays them out in a temporary folder, rebuilds their manifests and opens a
 * store over them.
 */
import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { digest } from '#shared/kit/canonical-json.ts'
import { type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { cursorOf, manifestFor, verifyJournalBytes } from '#main/platform/files/journal-records.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { RUN } from '../../records/runs/testing.ts'
import { CATALOG_V2 } from '../schema/catalog-binding.ts'
import { cleanIdentity } from '../schema/identity.ts'
import type { ProviderStartDescriptor } from '../types.ts'
import { createAssistantProviderProcessRunStoreV1, type ProcessRunStoreOptions } from './run-store.ts'

// A small cloud run for tests to change.

export const REQUEST = { scope: RUN, requestId: 'request-1' }
export const CALL = { ...REQUEST, providerRunId: 'cloud-1', toolCallId: 'call-1' }
export const hash = (text: string): string => digest('test', text)

/**
 * Derives what tells two calls apart from the reference alone: 'call-a' gives the client run id
 * 'ps-call-a' and the key 'generation-call-a'. A test gets a second generation of the same request
 * by passing another reference.
 */
export const identityOf = (modelCallRef: string) =>
  cleanIdentity({
    ...REQUEST,
    clientRunId: `ps-${modelCallRef}`,
    requestDigest: hash(modelCallRef),
    capability: { protocol: 'provider-stream-v1', reasoning: 'summary', answerStreaming: true, toolEvents: true },
    createdAt: 1000,
    generationKey: `generation-${modelCallRef}`,
    modelCallRef,
  })

export const IDENTITY = identityOf('call-a')

/**
 * Its `modelCallRef` is the one `IDENTITY` was made from, so change both together when a test
 * needs another call.
 */
export const START: ProviderStartDescriptor = {
  appId: 'app',
  modelId: 'vendor/model',
  taskType: 'assistant.chat',
  prompt: '画海',
  actionContract: '',
  toolDeclarations: [{ name: 'tessary_canvas_read_context', description: 'd', inputSchema: { type: 'object' } }],
  toolNames: ['tessary_canvas_read_context', 'tessary_present_prompt'],
  actionPermissions: ['canvas-bound-context-read-v1'],
  safeCanvasSummary: {},
  assistantModeId: 'low-risk-auto',
  modelCallRef: 'call-a',
}

/**
 * The scope digest is fixed to `RUN` and does not follow a scope passed to `startRun`.
 */
export const START_V2: ProviderStartDescriptor = {
  ...START,
  toolCatalogVersion: CATALOG_V2,
  nodeCapabilityDescriptorDigest: hash('descriptor'),
  nodeCapabilityCatalogRevision: 'r1',
  nodeCapabilityScopeDigest: scopeDigest(RUN),
}

/**
 * The default is evaluated at each call, so a store opened without a folder asks for a temporary
 * one. Pass the same folder twice to have two stores over the same journals.
 */
export function openRunStore(rootDirectory = temporaryFolder(), options: Partial<ProcessRunStoreOptions> = {}) {
  return createAssistantProviderProcessRunStoreV1({ rootDirectory, ...options })
}

export type TestStore = ReturnType<typeof openRunStore>

/** A run that the service is driving. */
export async function startRun(store: TestStore, startDescriptor = START, scope = RUN): Promise<void> {
  // The scope given must replace the one in the request and the one in the identity, or the steps
  // would speak of different runs.
  const request = { ...REQUEST, scope }
  await store.prepare({ identity: { ...IDENTITY, scope }, startDescriptor })
  // The times rise from step to step: created at 1000, attempted at 1001, bound at 1002.
  await store.recordAttempt({ ...request, kind: 'start', now: 1001 })
  await store.bindRun({ ...request, providerRunId: 'cloud-1', now: 1002 })
}

/**
 * Numbers events without gaps and gives the last one its own type: `eventsFrom(3, 2, 'done')`
 * makes 3 as 'answer_delta' and 4 as 'done'. The digest depends on the sequence alone, so asking
 * again for event 3 repeats the same digest.
 */
export const eventsFrom = (first: number, count: number, lastType = 'answer_delta') =>
  Array.from({ length: count }, (_, index) => ({
    sequence: first + index,
    eventDigest: hash(`event ${first + index}`),
    eventType: index === count - 1 ? lastType : 'answer_delta',
  }))

/**
 * Each value is a folder and a journal name, split at the slash by `placesOf`. The keys name the
 * recorded files.
 */
const RECORDED = {
  run: 'provider-process-runs/provider-process-run',
  start: 'provider-process-start-descriptors/provider-process-start-descriptor',
  ledger: 'provider-process-generation-ledgers/provider-process-generation-ledger',
}

const recordedIn = (family: string, name: string) => join(import.meta.dirname, 'recorded', family, `${name}.jsonl`)

function placesOf(root: string, family: string, owner: string) {
  return Object.entries(RECORDED).map(([name, place]) => {
    const [folder, journal] = place.split('/') as [string, string]
    const directory = join(root, folder, owner)
    // Just the first segment is covered, so a recorded run has to fit into one file for each
    // journal.
    const stored = join(directory, `${journal}-000001.jsonl`)
    return { recorded: recordedIn(family, name), stored, directory, journal }
  })
}

/** Keeps the journals of a run for `openRecorded`. A family of records is recorded once, when it is first built. */
export function recordJournals(root: string, family: string, scope = RUN): void {
  // All three journals must exist, since copying a missing one throws. An earlier recording of the
  // same family is overwritten.
  for (const { recorded, stored } of placesOf(root, family, scopeDigest(scope))) {
    mkdirSync(dirname(recorded), { recursive: true })
    copyFileSync(stored, recorded)
  }
}

/** Whose run was recorded. */
export function recordedScope(family: string): RunScope {
  // The scope comes from the identity in the first record of the run journal, so that record has
  // to be the one that carries it.
  const [first = ''] = readFileSync(recordedIn(family, 'run'), 'utf8').split('\n')
  const { identity } = (JSON.parse(first) as { payload: { identity: { scope: RunScope } } }).payload
  return identity.scope
}

/** A store over journals that an earlier version wrote: whatever changes, they have to fold. */
export function openRecorded(family: string, options: Partial<ProcessRunStoreOptions> = {}): TestStore {
  const root = temporaryFolder()
  const owner = scopeDigest(recordedScope(family))
  for (const { recorded, stored, directory, journal } of placesOf(root, family, owner)) {
    // The owner digest names the folder and also goes into the identity the bytes are verified
    // against, so both must come from the recorded scope.
    const identity = { journal, store: 'run', scopeDigest: owner }
    const cursor = cursorOf(verifyJournalBytes(readFileSync(recorded), identity))
    mkdirSync(directory, { recursive: true })
    copyFileSync(recorded, stored)
    // Recordings hold no manifest. It is computed from the verified bytes and written before the
    // store opens.
    writeFileSync(join(directory, `${journal}-manifest.json`), JSON.stringify(manifestFor(identity, cursor)))
  }
  return openRunStore(root, options)
}
