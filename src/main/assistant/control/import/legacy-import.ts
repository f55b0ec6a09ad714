/*
 * Imports the old conversations of one canvas into the thread and run store and publishes the
 * outcome in two journals, one for the migration record and one for the canvas reference.
 * `migrate` takes a snapshot of the source, fills the store, appends the record and then the
 * reference, so a call that stopped halfway can be made again. The record decides what a later
 * call does: with the same source digest the store is not filled again, and with another digest
 * the call is refused. `recover` takes the same path but goes straight to the reference when the
 * record is there.
 */
import { isAbsolute } from 'node:path'
import { canonicalJson, deepFreeze } from '#shared/kit/canonical-json.ts'
import { isPlainObject } from '#shared/kit/records.ts'
import { type CanvasScope, canvasScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import type { CanvasRuntimeReference } from '../../tasks/model-task-runtime.ts'
import { GENESIS_CURSOR } from '#main/platform/files/journal-records.ts'
import { createJournal, type RuntimeJournal } from '#main/platform/files/journal.ts'
import { readAssistantThreadMessagesV1 } from '../../store/message-reader.ts'
import type { MigrationOwner } from '../../store/router-types.ts'
import { createAssistantRuntimeStoreV1 } from '../../store/runtime-store.ts'
import type { RuntimeStore } from '../../store/types.ts'
import { importIntoStore, type ImportPlan, planImport } from './import-plan.ts'
import { failImport, type LegacySnapshot, snapshotAssistantRuntimeMigrationSourceV1 } from './legacy-snapshot.ts'

// A canvas's old conversations become threads once. The source is only read, and nothing of it can be executed.

type FaultPoint =
  | 'before-store-publish'
  | 'after-store-publish-before-migration-publish'
  | 'after-migration-publish-before-canvas-reference'

export interface LegacyImportOptions {
  readonly ownedRoot: string
  readonly runtimeStore?: RuntimeStore
  /**
   * Moves only the two journals, to the owner's root and the digest of its stored canvas scope. A
   * field left out falls back to `ownedRoot` or to the canvas itself. The threads and runs still
   * go to `runtimeStore`.
   */
  readonly resolveMigrationOwner?: (canvas: CanvasScope) => Partial<MigrationOwner>
  /**
   * Each one is awaited at its point in `importOnce`, and one that throws ends the import there.
   * Tests use this to stop it between two writes.
   */
  readonly faults?: { readonly [Point in FaultPoint]?: () => unknown }
}

export interface ImportPublication {
  readonly schema: 'assistant-runtime-migration-v1'
  readonly scopeDigest: string
  readonly sourceSchema: LegacySnapshot['sourceSchema']
  readonly sourceDigest: string
  readonly importedThreadIds: readonly string[]
  readonly importedRunIds: readonly string[]
  /**
   * These are derived ids like the imported ones, and not the ids that the source uses.
   */
  readonly quarantinedRunIds: readonly string[]
  readonly state: 'published'
  /**
   * Both times are the `now` of the call that published the record, so they are equal and do not
   * measure how long the import took.
   */
  readonly createdAt: number
  readonly completedAt: number
}

interface Published {
  readonly record: ImportPublication
  readonly canvasReference: CanvasRuntimeReference
}

const OPTION_KEYS = ['ownedRoot', 'runtimeStore', 'resolveMigrationOwner', 'faults']
/**
 * Fixed zeros that `observations` hands out. Nothing here counts calls, so a change that starts to
 * make such calls has to change this too.
 */
const NO_CALLS = Object.freeze({
  actionCalls: 0,
  canvasLegacyWrites: 0,
  legacySourceWrites: 0,
  modelCalls: 0,
  providerCalls: 0,
  skillCalls: 0,
})

function checkOptions(options: LegacyImportOptions): void {
  if (!isPlainObject(options)) failImport('SOURCE_INVALID', 'migration runtime options are invalid')
  // A misspelt option is refused instead of being silently ignored.
  if (!Object.keys(options).every((key) => OPTION_KEYS.includes(key))) {
    failImport('SOURCE_INVALID', 'migration runtime options contain unknown keys')
  }
  if (!isAbsolute(options.ownedRoot)) failImport('SOURCE_INVALID', 'ownedRoot must be absolute')
}

/**
 * Each of the two journals is meant to hold one record, so the first is the whole content. An
 * empty journal gives undefined.
 */
const payloadOf = async <Payload>(journal: RuntimeJournal): Promise<Payload | undefined> =>
  (await journal.readAllRecovered())[0]?.payload as Payload | undefined

export function createAssistantRuntimeMigrationV1(options: LegacyImportOptions) {
  checkOptions(options)
  const { ownedRoot, resolveMigrationOwner, faults = {} } = options
  const runtimeStore = options.runtimeStore ?? createAssistantRuntimeStoreV1({ ownedRoot })
  const { threadStore } = runtimeStore

  function journalsOf(canvas: CanvasScope) {
    const owner = resolveMigrationOwner?.(canvas)
    // The digest names the journal directory and is also the scope the journal is opened with. If
    // it came out differently for the same canvas, an earlier migration would not be found and the
    // import would start again.
    const digest = scopeDigest(owner?.storedCanvasScope ?? canvas)
    const journalAt = (journal: string) =>
      createJournal({
        ownedRoot: owner?.ownedRoot ?? ownedRoot,
        relativeDirectory: `migrations/${digest}`,
        journal,
        store: 'thread',
        scopeDigest: digest,
      })
    return { digest, migration: journalAt('migration'), reference: journalAt('canvas-reference') }
  }

  type Journals = ReturnType<typeof journalsOf>

  // Undefined means that nothing has been published for this canvas. A record with the same source
  // digest is returned for reuse.
  async function readPublished({ migration }: Journals, sourceDigest: string): Promise<Published | undefined> {
    const published = await payloadOf<Published>(migration)
    if (published && published.record.sourceDigest !== sourceDigest) {
      failImport('CONFLICT', 'another source digest already owns this Canvas migration')
    }
    return published
  }

  async function publishReference({ reference: journal }: Journals, reference: CanvasRuntimeReference, at: number) {
    const known = await payloadOf<{ readonly reference: CanvasRuntimeReference }>(journal)
    // Publishing the same reference again changes nothing, which lets a repeated call pass through
    // here. The append expects the cursor of an empty journal, as this has to be its first record.
    if (!known) {
      const record = { kind: 'canvas-reference-published', payload: { reference }, occurredAt: at }
      await journal.append({ expected: GENESIS_CURSOR, ...record })
    } else if (canonicalJson(known.reference) !== canonicalJson(reference)) {
      failImport('CONFLICT', 'Canvas migration reference conflicts')
    }
  }

  // Reads what the store holds now and not what was imported. The messages of the threads are read
  // in parallel, and the result keeps the order in which the store lists the threads. Of a message
  // only role, body and time are passed on, without its id.
  async function safeProjection(input: { readonly canvasScope: CanvasScope }) {
    const canvas = canvasScope(input.canvasScope)
    const { threads } = await threadStore.openCanvas({ canvasScope: canvas })
    const shown = await Promise.all(
      threads.map(async ({ scope, title, state }) => {
        const messages = await readAssistantThreadMessagesV1(threadStore, scope)
        const visible = messages.map(({ role, body, createdAt }) => ({ role, body, createdAt }))
        return { threadId: scope.threadId, title, state, messages: visible }
      }),
    )
    const totalMessageCount = shown.reduce((sum, { messages }) => sum + messages.length, 0)
    return deepFreeze({ canvasScope: canvas, threads: shown, totalThreadCount: shown.length, totalMessageCount })
  }

  // The imported counts come from the record and stay the same, while the totals of threads and
  // messages follow the store. If two threads were imported and the user has since opened a third,
  // `importedThreadCount` is 2 and `totalThreadCount` is 3. `totalRunCount` is taken from the
  // record and counts imported runs only.
  async function resultOf(canvas: CanvasScope, { record, canvasReference }: Published) {
    const { totalThreadCount, totalMessageCount } = await safeProjection({ canvasScope: canvas })
    return deepFreeze({
      record,
      canvasReference,
      importedThreadCount: record.importedThreadIds.length,
      quarantinedRunCount: record.quarantinedRunIds.length,
      executableLegacyGrantCount: 0,
      executedWorkCount: 0,
      totalThreadCount,
      totalMessageCount,
      totalRunCount: record.importedRunIds.length,
    })
  }

  async function publicationOf(plan: ImportPlan, digest: string, now: number): Promise<Published> {
    const { snapshot, threads, runs, quarantinedRunIds } = plan
    const { canvasScope: canvas, sourceSchema, sourceDigest, activeLegacyThreadId } = snapshot
    // The snapshot knows the active thread by its legacy id, and the reference needs the new one.
    // If no thread has that id, `activeThreadId` is left out of the reference.
    const active = threads.find(({ legacyId }) => legacyId === activeLegacyThreadId)
    // The summaries are read back from the store after the import, so threads that were on the
    // canvas before it are listed as well.
    const { threads: stored } = await threadStore.openCanvas({ canvasScope: canvas })
    return deepFreeze<Published>({
      record: {
        schema: 'assistant-runtime-migration-v1',
        scopeDigest: digest,
        sourceSchema,
        sourceDigest,
        importedThreadIds: threads.map(({ threadId }) => threadId),
        importedRunIds: runs.map(({ runId }) => runId),
        quarantinedRunIds,
        state: 'published',
        createdAt: now,
        completedAt: now,
      },
      canvasReference: {
        schema: 'assistant-runtime-canvas-ref-v1',
        storeVersion: 1,
        scopeDigest: scopeDigest(canvas),
        ...(active && { activeThreadId: active.threadId }),
        threadSummaries: stored.map(({ scope, title, updatedAt }) => ({ threadId: scope.threadId, title, updatedAt })),
        migration: { version: 1, sourceDigest, completedAt: now },
      },
    })
  }

  async function importOnce(journals: Journals, snapshot: LegacySnapshot, now: number): Promise<Published> {
    const plan = planImport(snapshot)
    await faults['before-store-publish']?.()
    // The store is filled before the record is appended. The other way round, a stop in between
    // would leave a record that says the import is done, and later calls would skip the threads
    // and runs that are not there yet.
    await importIntoStore(runtimeStore, plan)
    await faults['after-store-publish-before-migration-publish']?.()
    const published = await publicationOf(plan, journals.digest, now)
    const payload = { record: published.record, canvasReference: published.canvasReference }
    const record = { kind: 'migration-published', payload, occurredAt: now }
    // From here on a repeated call finds the record and does not come back to this method. The
    // reference is in the payload too, so it can be published later without being computed again
    // from a store that has changed.
    await journals.migration.append({ expected: GENESIS_CURSOR, ...record })
    await faults['after-migration-publish-before-canvas-reference']?.()
    return published
  }

  async function migrate({ source, now }: { readonly source: unknown; readonly now: number }) {
    // Taken before the first await, so that the comparison at the end notices a source that was
    // changed while the import was running.
    const given = canonicalJson(source)
    const snapshot = snapshotAssistantRuntimeMigrationSourceV1(source)
    // Zero is allowed; negative times, fractions and NaN are refused before anything is written.
    if (!Number.isSafeInteger(now) || now < 0) failImport('SOURCE_INVALID', 'migration time is invalid')
    const journals = journalsOf(snapshot.canvasScope)
    const known = await readPublished(journals, snapshot.sourceDigest)
    const published = known ?? (await importOnce(journals, snapshot, now))
    // This runs for a known record too, which is how a reference that an earlier stop left out
    // gets written. It is dated by the record: an import published at 5,000 and repeated at 6,000
    // gets a reference of 5,000.
    await publishReference(journals, published.canvasReference, published.record.completedAt)
    if (canonicalJson(source) !== given) failImport('SOURCE_INVALID', 'legacy source was mutated')
    return resultOf(snapshot.canvasScope, published)
  }

  return Object.freeze({
    migrate,
    async recover(input: { readonly source: unknown; readonly now: number }) {
      const snapshot = snapshotAssistantRuntimeMigrationSourceV1(input.source)
      const journals = journalsOf(snapshot.canvasScope)
      const known = await readPublished(journals, snapshot.sourceDigest)
      // Without a record there may still be a partly filled store, so the whole import is run
      // again and fills in the rest.
      if (!known) return migrate(input)
      await publishReference(journals, known.canvasReference, known.record.completedAt)
      return resultOf(snapshot.canvasScope, known)
    },
    safeProjection,
    observations: () => NO_CALLS,
  })
}
