/*
 * Checks how an old conversation is read into a snapshot, and how the import makes threads and
 * runs of it in a store in a temporary folder. Both groups use one source that mixes usable
 * entries with broken ones, and a test replaces only the parts it is about. The import is run
 * once, repeated, given a changed source, and stopped at two points to see that it goes on.
 */
import { describe, expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { THREAD } from '../../records/runs/testing.ts'
import { createAssistantRuntimeStoreV1 } from '../../store/runtime-store.ts'
import { createAssistantRuntimeMigrationV1, type LegacyImportOptions } from './legacy-import.ts'
import { snapshotAssistantRuntimeMigrationSourceV1 } from './legacy-snapshot.ts'

const { threadId: _threadId, ...CANVAS } = THREAD

/**
 * The broken entries are deliberate: the role ids 7 and '' do not come through, the body of the
 * first message loses its NUL character, and two messages have a speaker or a body that cannot be
 * used.
 */
const TALK = {
  title: '海报',
  titleSource: 'manual',
  participantRoleIds: ['director', 7, ''],
  createdAt: 100,
  messages: [
    { id: 'a', speaker: 'user', body: '画海\0', createdAt: 110 },
    { speaker: 'agent', body: '好的。', createdAt: 120 },
    { speaker: 'system', body: '不显示' },
    { speaker: 'user', body: 7 },
    { speaker: 'user', body: '' },
  ],
}

/**
 * The terminal makes a run importable, and not its status: `unproven` below has the same status
 * without one and is quarantined.
 */
const ENDED = { threadId: 'talk', status: 'succeeded', terminal: { settledAt: 130 } }

/**
 * Changes replace whole top-level keys and are not merged into them. The answer of `done` has
 * 4,001 characters, one more than a single delta holds, so its import has to write two pieces.
 */
function sourceOf(changes: object = {}) {
  return {
    sourceSchema: 'assistant-conversation-v2',
    canvasScope: CANVAS,
    conversationSessions: { activeThreadId: 'talk', threadOrder: ['talk', 3, 'talk', 'gone'], threads: { talk: TALK } },
    threadKernel: {
      runs: {
        done: ENDED,
        canceled: { ...ENDED, status: 'canceled' },
        running: { threadId: 'talk', status: 'running' },
        unproven: { threadId: 'talk', status: 'succeeded' },
        stray: { ...ENDED, threadId: 'elsewhere' },
      },
      visibleStreams: { done: { answer: '海'.repeat(4_001), terminal: true } },
    },
    legacyUiSessions: [{ title: '  ' }, 'no session'],
    ...changes,
  }
}

describe('an old conversation', () => {
  it('is read as far as it can be', () => {
    const { threads, runs, activeLegacyThreadId } = snapshotAssistantRuntimeMigrationSourceV1(sourceOf())
    expect(activeLegacyThreadId).toBe('talk')
    // The thread order names 'talk' twice, a number and a thread that does not exist, yet 'talk'
    // comes out once. The session with a blank title gets a default one, and the entry that is
    // only a string is dropped.
    expect(threads).toMatchObject([
      { legacyId: 'talk', titleSource: 'manual', participantRefs: ['director', 'legacy'], updatedAt: 100 },
      { legacyId: 'legacy-ui-0', title: '旧任务', titleSource: 'legacy', createdAt: 2, messages: [] },
    ])
    // Messages without an id are named by their position in the source. Those at 2 and 3 are
    // dropped, so the numbers go from 1 to 4. The blank one is still here and is left out later,
    // by the plan.
    expect(threads[0]!.messages).toMatchObject([
      { legacyId: 'a', role: 'user', body: '画海', createdAt: 110 },
      { legacyId: 'legacy-message-1', role: 'assistant', body: '好的。' },
      { legacyId: 'legacy-message-4', body: '' },
    ])
    // `stray` keeps its terminal in the snapshot. That its thread does not exist counts only when
    // the plan is made.
    expect(runs.map(({ legacyId, terminal }) => [legacyId, terminal?.reasonCode])).toEqual([
      ['canceled', 'legacy-terminal'],
      ['done', 'legacy-terminal'],
      ['running', undefined],
      ['stray', 'legacy-terminal'],
      ['unproven', undefined],
    ])
  })

  it.each([
    [{ sourceSchema: 'other' }, 'source schema is unsupported'],
    [{ threadKernel: null }, 'SOURCE_INVALID'],
    [{ threadKernel: { scope: { ...CANVAS, canvasId: 'other' } } }, 'legacy kernel crosses Canvas scope'],
    [{ more: 1 }, 'SOURCE_INVALID'],
  ])('is refused with %j', (changes, refusal) => {
    expect(() => snapshotAssistantRuntimeMigrationSourceV1(sourceOf(changes))).toThrow(refusal)
  })
})

describe('the import', () => {
  // Opening the same folder again gives a new store and a new migration over the same files, as
  // after a restart.
  const open = (ownedRoot: string, faults: LegacyImportOptions['faults'] = {}) => {
    const runtimeStore = createAssistantRuntimeStoreV1({ ownedRoot })
    return { ...runtimeStore, ...createAssistantRuntimeMigrationV1({ ownedRoot, runtimeStore, faults }) }
  }

  it('makes threads and ended runs of it, once', async () => {
    const ownedRoot = temporaryFolder()
    const { migrate, recover, threadStore, runStore } = open(ownedRoot)
    const result = await migrate({ source: sourceOf(), now: 5_000 })
    // The runs `done` and `canceled` are imported, while `running`, `unproven` and `stray` are
    // quarantined. Of the three messages read, the blank one is not stored.
    expect(result).toMatchObject({
      importedThreadCount: 2,
      totalRunCount: 2,
      quarantinedRunCount: 3,
      totalMessageCount: 2,
    })
    const { threads } = await threadStore.openCanvas({ canvasScope: CANVAS })
    expect(threads).toMatchObject([
      {
        title: '海报',
        titleSource: 'manual',
        titleSuggestion: { status: 'locked' },
        participantRefs: ['director', 'legacy'],
      },
      { title: '旧任务', titleSource: 'automatic' },
    ])
    const runs = await runStore.listRuns({ threadScope: threads[0]!.scope, limit: 9 })
    expect(runs.items.map(({ status }) => status).sort()).toEqual(['canceled', 'succeeded'])

    // The later time leaves no trace, because the result is built from the record published at
    // 5,000.
    expect(await migrate({ source: sourceOf(), now: 9_000 })).toEqual(result)
    expect(await recover({ source: sourceOf(), now: 9_000 })).toEqual(result)
    const changed = migrate({ source: sourceOf({ legacyUiSessions: [] }), now: 9_000 })
    await expect(changed).rejects.toThrow('another source digest already owns this Canvas migration')
  })

  // At the first point the store is filled but no migration record exists, so the import runs over
  // its own threads and runs again. At the second only the canvas reference is absent. Messages
  // written twice would show in the count and in the bodies below.
  it.each(['after-store-publish-before-migration-publish', 'after-migration-publish-before-canvas-reference'] as const)(
    'goes on where it stopped: %s',
    async (point) => {
      const ownedRoot = temporaryFolder()
      const stop = () => {
        throw new Error('stopped')
      }
      await expect(open(ownedRoot, { [point]: stop }).migrate({ source: sourceOf(), now: 5_000 })).rejects.toThrow(
        'stopped',
      )
      const { migrate, safeProjection } = open(ownedRoot)
      expect(await migrate({ source: sourceOf(), now: 6_000 })).toMatchObject({
        totalThreadCount: 2,
        totalMessageCount: 2,
      })
      const { threads } = await safeProjection({ canvasScope: CANVAS })
      expect(threads[0]!.messages.map(({ body }) => body)).toEqual(['画海', '好的。'])
    },
  )
})
