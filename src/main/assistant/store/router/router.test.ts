/*
 * Checks the router against real temporary folders, so that renames, links and leftovers on disk
 * take part. A page is an object with a sender id, and `openRouter` supplies a context lookup that
 * the tests steer through the mutable `places` table: binding a canvas makes the router look
 * there, and later store calls follow the binding that came of it. The first two groups go through
 * the whole router, with and without data in the central folder. The last one drives the queue of
 * turns by itself and uses deferred promises to hold a turn open.
 */
import { existsSync, mkdirSync, readdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { type CanvasScope, scopeDigest, type ThreadScope } from '#shared/kit/runtime-scopes.ts'
import { defer } from '#shared/kit/waiting.ts'
import { tryAcquireCanonicalObjects } from '#main/platform/files/file-gate.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import type { SenderEvent } from '#main/storage/grants/types.ts'
import type { AssistantOwnedContext } from '#main/storage/grants/work/assistant-scope.ts'
import { CREATION, RUN, THREAD } from '../../records/runs/testing.ts'
import { messageOf } from '../../records/threads/testing.ts'
import { createAssistantRuntimeStoreV1 } from '../runtime-store.ts'
import { createAssistantOwnedRuntimeRouterV1 } from './router.ts'
import { createAssistantOwnedRuntimeRootTurnV1 } from './root-turns.ts'
import { failRouter } from './failures.ts'
import { captureAssistantRunStorageV1 } from './run-storage.ts'

/**
 * Without its `threadId` the thread scope is the scope of its canvas; `threadOf` puts the same id
 * back onto any canvas.
 */
const { threadId, ...CANVAS } = THREAD
const RUNTIME = join('.tessary', 'assistant-runtime-v1')

/**
 * Each call makes a new object, so a page is recognised by its id and not by identity: `pageOf(1)`
 * twice is one page.
 */
const pageOf = (id: number) => ({ sender: { id } }) as SenderEvent
const threadOf = (canvas: CanvasScope): ThreadScope => ({ ...canvas, threadId })

/** Pages may use every canvas; each has a folder, and `places` may put several into one. */
function openRouter({ legacyRoot = join(temporaryFolder(), 'central'), epoch = 1 } = {}) {
  const projectRoot = temporaryFolder()
  // Read anew at every lookup. A test changes an entry and binds again to show the router a moved
  // folder, another file or a newer epoch.
  const places: Record<string, Partial<AssistantOwnedContext>> = {}
  const resolveContext = ({ canvasId }: CanvasScope): AssistantOwnedContext => ({
    authorityEpoch: epoch,
    canvasId,
    identityRevision: 0,
    rootIdentityKey: '1:2:3:4',
    rootPath: projectRoot,
    storageKind: 'project',
    workflowFileName: `${canvasId}.kelpflow.json`,
    ...places[canvasId],
  })
  const router = createAssistantOwnedRuntimeRouterV1({
    legacyRoot,
    resolveContext: (_event, scope) => resolveContext(scope),
  })
  return { router, places, projectRoot, legacyRoot, runtimeRoot: join(projectRoot, RUNTIME) }
}

describe('the router', () => {
  it('keeps a canvas’s threads when its project folder got another name, and then its file', async () => {
    const { router, places, projectRoot } = openRouter()
    expect(await router.bind(pageOf(1), CANVAS)).toMatchObject({ mode: 'owned', bindingRevision: 1 })
    await router.threadStore.createThread({ scope: THREAD, now: 1 })

    const renamed = `${projectRoot}-neu`
    renameSync(projectRoot, renamed)
    // The folder on disk and the lookup change together; the bind below is what brings the new
    // path into the router.
    places[CANVAS.canvasId] = { rootPath: renamed }
    // Another key makes another scope digest, so from here on the page asks under one scope while
    // the data lies under `CANVAS`.
    const moved = { ...CANVAS, workflowScopeKey: 'another-key' }
    const bound = await router.bind(pageOf(1), moved)
    expect(bound).toMatchObject({ requestedCanvasScope: moved, storedCanvasScope: CANVAS })
    const { threads } = await router.threadStore.openCanvas({ canvasScope: moved })
    // The thread was written under `CANVAS`, yet the answer names the scope that was asked for.
    expect(threads.map(({ scope }) => scope)).toEqual([threadOf(moved)])
    const run = { ...CREATION, scope: { ...RUN, ...moved } }
    expect((await router.createAndBindRun({ run })).run.scope).toEqual(run.scope)
    // The directory is named after the digest of the stored scope. A digest of `run.scope` would
    // mean that the translated scope had not reached the store.
    expect(existsSync(join(renamed, RUNTIME, 'runs', scopeDigest(RUN)))).toBe(true)

    places[CANVAS.canvasId] = { rootPath: renamed, workflowFileName: '海报.kelpflow.json' }
    expect(await router.bind(pageOf(1), moved)).toMatchObject({ storedCanvasScope: CANVAS })
  })

  it('sends a call to one folder only, and only for canvases that a page has opened', async () => {
    const { router, places } = openRouter()
    const sibling = { ...CANVAS, canvasId: 'sibling', workflowId: 'sibling' }
    const elsewhere = { ...CANVAS, canvasId: 'elsewhere', workflowId: 'elsewhere' }
    // Only this canvas gets a root of its own. `sibling` has no entry and shares the project
    // folder with `CANVAS`.
    places.elsewhere = { rootPath: temporaryFolder() }
    const { getThread } = router.threadStore
    // A rejection and not a synchronous throw, because the route is looked up inside an async
    // function.
    await expect(getThread({ scope: THREAD })).rejects.toThrow('ASSISTANT_OWNED_ROUTER_BINDING_REQUIRED')
    await router.bindMany(pageOf(1), [CANVAS, sibling, elsewhere])

    const created = await router.threadStore.createThread({ scope: THREAD, now: 1 })
    const message = messageOf('m1', '画海')
    const { thread } = await router.threadStore.appendMessage({ expected: created.cursor, message })
    // The cursor is the one after the message was appended; the cursor of the creation is already
    // behind.
    const copy = { expected: thread.cursor, sourceScope: THREAD, throughMessageId: 'm1', now: 5 }
    await router.threadStore.copyThreadToCanvas({ ...copy, targetScope: threadOf(sibling) })
    expect((await router.threadStore.openCanvas({ canvasScope: sibling })).threads).toHaveLength(1)

    // The whole input is searched for scopes, so a second one under an unknown key counts too. The
    // call fails on the two folders before a store sees it.
    const across = { scope: THREAD, also: threadOf(elsewhere) }
    await expect(getThread(across as never)).rejects.toThrow('ASSISTANT_OWNED_ROUTER_CROSS_OWNER_REQUIRED')
    // One extra key and the object is no exact scope. Nothing is found, hence another error than
    // for a canvas that is not bound.
    const data = { scope: { ...THREAD, title: 'no scope any more' } }
    await expect(getThread(data)).rejects.toThrow('ASSISTANT_OWNED_ROUTER_SCOPE_REQUIRED')
  })

  it('knows which canvas each page shows, since which activation', async () => {
    const { router, places } = openRouter()
    const other = { ...CANVAS, canvasId: 'other', workflowId: 'other' }
    await router.bind(pageOf(1), CANVAS)
    await router.bind(pageOf(2), CANVAS)
    // Only the epoch differs now. Page 1 binds again and gets revision 2, while page 2 does
    // nothing and stays with the activation it knows.
    places[CANVAS.canvasId] = { authorityEpoch: 2 }
    expect((await router.bind(pageOf(1), CANVAS)).bindingRevision).toBe(2)
    const has = (page: number, revision?: number) => router.hasSenderBinding(pageOf(page), CANVAS, revision)
    // Page 1 now counts from revision 2, so asking for 1 fails; page 2 still answers to 1. Page 3
    // never bound the canvas.
    expect([has(1), has(1, 1), has(1, 2), has(2, 1), has(3)]).toEqual([true, false, true, true, false])
    // A page shows one canvas at a time: turning to another ends its hold on the first and leaves
    // page 2 alone.
    await router.bind(pageOf(1), other)
    expect([has(1), has(2)]).toEqual([false, true])
    // The elements are evaluated from left to right: the first revocation removes something, the
    // second finds nothing left and says so.
    expect([router.revokeSender({ id: 2 }), has(2), router.revokeSender({ id: 2 })]).toEqual([true, false, false])
    expect(router.inspectBinding(CANVAS)).toMatchObject({ authorityEpoch: 2, storageKind: 'project' })
  })

  it('does not attach a page that went away while its canvas was busy', async () => {
    const { router, projectRoot } = openRouter()
    // While this lease is held the bind cannot finish, which leaves room for the page to go away
    // in between.
    const lease = tryAcquireCanonicalObjects([projectRoot])!
    const binding = router.bind(pageOf(1), CANVAS)
    // Has to come before the release; afterwards the page could already be attached.
    router.revokeSender(pageOf(1))
    lease.release()
    await expect(binding).rejects.toThrow('ASSISTANT_OWNED_ROUTER_BINDING_REVOKED')
    expect(router.hasSenderBinding(pageOf(1), CANVAS)).toBe(false)
  })

  it('lets an accepted run go on in its folder, and in no other', async () => {
    const { router, runtimeRoot } = openRouter()
    await router.bind(pageOf(1), CANVAS)
    await router.threadStore.createThread({ scope: THREAD, now: 1 })
    await router.createAndBindRun({ run: CREATION })
    // Must be taken while the canvas is bound, since the capture copies the live binding. The page
    // may go right after it.
    const owner = captureAssistantRunStorageV1(router, RUN)
    const other = { ...RUN, runId: 'other' }
    router.revokeSender(pageOf(1))
    // The read goes through the router, but inside the owner, so its folder comes from the
    // captured binding.
    const read = (scope = RUN) => owner.run(() => router.runStore.getRun({ scope }))
    expect(await read()).toMatchObject({ scope: RUN })
    // The same canvas and thread, but another run id: an owner answers for the run it was taken
    // for.
    await expect(read(other)).rejects.toThrow('ASSISTANT_OWNED_ROUTER_BINDING_STALE')
    renameSync(runtimeRoot, `${runtimeRoot}-old`)
    // The path is the same as before but the directory is a new one, so this shows that the
    // folder's identity is compared and not just its name.
    mkdirSync(runtimeRoot)
    await expect(read()).rejects.toThrow('Accepted run storage ownership is no longer available')
    owner.release()
    // The released handle refuses before the operation starts, so this is a plain throw and not a
    // rejected promise.
    expect(() => owner.run(async () => 1)).toThrow('ASSISTANT_OWNED_ROUTER_BINDING_STALE')
  })

  it('removes what a crash left before the first record, and nothing else', async () => {
    const { router, runtimeRoot } = openRouter()
    // A name as long as a scope digest with nothing but an empty journal inside is what may be
    // removed.
    const empty = join(runtimeRoot, 'threads', 'a'.repeat(64))
    const foreign = join(runtimeRoot, 'runs', 'b'.repeat(64))
    for (const folder of [empty, foreign]) {
      mkdirSync(folder, { recursive: true })
      writeFileSync(join(folder, 'events-000001.jsonl'), '')
    }
    // One more file makes this folder more than a leftover, although its journal is just as empty.
    writeFileSync(join(foreign, 'note.txt'), '')
    await router.bind(pageOf(1), CANVAS)
    // The clean-up runs within the turn of a store call, ahead of the call itself.
    await router.threadStore.openCanvas({ canvasScope: CANVAS })
    expect([existsSync(empty), readdirSync(foreign).length]).toEqual([false, 2])
  })
})

describe('a canvas without an owner’s record', () => {
  // `prepare` fills the central folder through a store of its own, before the router is opened on
  // the same folder.
  async function bindBeside(prepare: (central: ReturnType<typeof createAssistantRuntimeStoreV1>) => Promise<unknown>) {
    const legacyRoot = temporaryFolder()
    await prepare(createAssistantRuntimeStoreV1({ ownedRoot: legacyRoot }))
    // Files that are no records lie at the top and among the runs; neither may disturb the search
    // for the canvas's data.
    writeFileSync(join(legacyRoot, 'stray.txt'), '')
    mkdirSync(join(legacyRoot, 'runs'), { recursive: true })
    writeFileSync(join(legacyRoot, 'runs', 'stray.txt'), '')
    const { router } = openRouter({ legacyRoot })
    const { mode, migrationRequired } = await router.bind(pageOf(1), CANVAS)
    const { threads } = await router.threadStore.openCanvas({ canvasScope: CANVAS })
    return { mode, migrationRequired, threadCount: threads.length }
  }

  it('is served from the central folder while that holds its threads', async () => {
    const create = ({ threadStore }: ReturnType<typeof createAssistantRuntimeStoreV1>) =>
      threadStore.createThread({ scope: THREAD, now: 1 })
    expect(await bindBeside(create)).toEqual({ mode: 'legacy-central', migrationRequired: true, threadCount: 1 })
  })

  it('gets its own folder when the central one holds nothing of it', async () => {
    // The central folder is not empty here. Its thread names another canvas, and that must not
    // hold `CANVAS` back.
    const createOther = ({ threadStore }: ReturnType<typeof createAssistantRuntimeStoreV1>) =>
      threadStore.createThread({ scope: { ...THREAD, canvasId: 'other', workflowId: 'other' }, now: 1 })
    expect(await bindBeside(createOther)).toEqual({ mode: 'owned', migrationRequired: false, threadCount: 0 })
  })
})

describe('the turns of a folder', () => {
  const open = () => createAssistantOwnedRuntimeRootTurnV1({ fail: failRouter })

  it('follow each other in the order of asking, whatever the path is called', async () => {
    const { withBoundRootTurn } = open()
    const [x, y] = [temporaryFolder(), temporaryFolder()]
    // `link` and `x` are one folder, so turns asked for under either name have to share a queue.
    const link = join(temporaryFolder(), 'link')
    symlinkSync(x, link)
    const steps: string[] = []
    const gate = defer()
    const turn = (name: string, ...rootPaths: string[]) =>
      withBoundRootTurn(
        rootPaths.map((rootPath) => ({ rootPath })),
        async () => {
          steps.push(`${name} begins`)
          await gate.promise
          // Inside its own turn a call neither waits nor queues.
          await withBoundRootTurn([{ rootPath: x }], async () => steps.push(`${name} ends`))
        },
      )
    // A holds both folders. C needs only `x`, but B asked for it earlier, so C may not slip in
    // between when A ends.
    const turns = [turn('A', x, y), turn('B', y, link), turn('C', link)]
    // Time enough for B or C to begin if nothing held them back.
    await new Promise((wake) => setTimeout(wake, 20))
    expect(steps).toEqual(['A begins'])
    gate.resolve()
    await Promise.all(turns)
    expect(steps).toEqual(['A begins', 'A ends', 'B begins', 'B ends', 'C begins', 'C ends'])
  })

  it('end with a refusal when the binding was moved while it waited', async () => {
    const { withBoundRootTurn } = open()
    const binding = { rootPath: temporaryFolder() }
    const gate = defer()
    // Gets a copy, so that the change below touches the waiting call alone.
    const first = withBoundRootTurn([{ ...binding }], () => gate.promise)
    const second = withBoundRootTurn([binding], async () => 'never')
    // The second call queued for the old folder. When its turn comes the binding names another
    // one, for which it never waited.
    binding.rootPath = temporaryFolder()
    gate.resolve()
    await first
    await expect(second).rejects.toThrow('ASSISTANT_OWNED_ROUTER_BINDING_STALE')
    // The refused call leaves nothing blocked: asked again, the same binding gets its turn.
    expect(await withBoundRootTurn([binding], async () => 'now')).toBe('now')
  })
})
