/*
 * Follows generated results from staging through promotion, seal and commit, and checks what
 * becomes of them when the process stops, the canvas changes or the folder moves. A project can be
 * launched more than once over the same folder, and the second application then plays the next
 * process. The usual path is a waiting canvas on disk, a run, a save of the finished canvas with
 * that run's result, and a commit. Most checks read what is left behind: the journal's phases, the
 * files among the artifacts, and the number of paid requests.
 */
import { cpSync, readdirSync, renameSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { GRANTED_CANVAS_CHANNELS } from '#shared/bridge/canvas-storage.ts'
import { GENERATION_CHANNELS as CHANNELS } from '#shared/bridge/generation.ts'
import { succeeded } from '#main/storage/grants/testing.ts'
import { tryAcquireCanonicalObjects } from '#main/platform/files/file-gate.ts'
import { leftUnflushed } from '#main/platform/files/testing.ts'
import { putFile, testCanvas } from '#main/storage/projects/testing.ts'
import { readGenerationWork } from '#main/storage/grants/work/generation-work.ts'
import type { MaterializedAssetRecord } from '../records/results/types.ts'
import { readPendingEntries } from './staging/pending-entries.ts'
import { promoteAndJournalImages } from './staging/promotion.ts'
import { journalFilePath, stagingFolderPath } from '#main/storage/grants/work/staging-paths.ts'
import {
  ATTEMPT,
  FILE,
  finishedCanvas,
  projectWaitingFor,
  stagedAsset,
  TASK,
  type TestApplication,
  waitingCanvas,
} from './testing.ts'

/** Leaves the root as a process does that dies before the rename of this ordinal. */
function promoteUntil({ root }: TestApplication, stopAt: number, commitLeaseId = 'dead', taskId = TASK): void {
  // The group has two files, with ordinals 0 and 1. Stopping at 0 leaves it journaled but not
  // moved, stopping at 1 leaves one file promoted, and 2 lets both through.
  const assets = ['one', 'two'].map((mark) => stagedAsset(root, 'image', mark))
  const records = assets.map((asset) => ({ ...asset, asset, mediaType: 'image' }) as unknown as MaterializedAssetRecord)
  const run = { commitLeaseId, generationAttemptId: ATTEMPT, nodeId: 'node', taskId }
  try {
    promoteAndJournalImages({ projectFolderPath: root }, { ...run, workflowFileName: FILE, workflowId: 'a' }, records, {
      inject(_stage, { ordinal }) {
        if (ordinal === stopAt) throw new Error('stopped')
      },
    })
  } catch (error) {
    // Swallows only the stop injected above. Another error from the promotion fails the test here
    // instead of passing for a simulated death.
    expect(error).toEqual(new Error('stopped'))
  }
}

describe('a picture whose process stops after a durable step', () => {
  it.each<[string, (app: TestApplication) => unknown]>([
    ['staged', ({ root }) => stagedAsset(root, 'image', 'one')],
    ['journaled', (app) => promoteUntil(app, 0)],
    ['first file promoted', (app) => promoteUntil(app, 1)],
    ['all files promoted', (app) => promoteUntil(app, 2)],
  ])('%s: is cleared away and fetched again without paying', async (_step, reach) => {
    const project = projectWaitingFor('image')
    const first = await project.opened()
    // The node on disk names the same task as the files left behind, so the later resume meets a
    // canvas whose task is known and can fetch from it.
    first.save(waitingCanvas('image', { runAsyncTaskId: TASK }))
    reach(first)

    const next = project.launch()
    // Checked before a page opens: reconciling alone must clear the journal and the artifacts,
    // whichever step had been reached.
    expect((await next.reconcile()).retained).toBe(0)
    expect([next.phases(), next.artifacts()]).toEqual([[], []])
    await next.open()
    const result = await next.resume()
    next.save(finishedCanvas('image', result))
    expect((await next.commit(result)).status).toBe('disk-committed')
    // Two artifacts, not four: the files of the dead attempt did not survive beside those fetched
    // again. Zero paid requests shows that the resume did not post the task anew.
    expect([next.phases(), next.artifacts().length, next.service.paidRequests]).toEqual([[], 2, 0])
  })

  it.each([
    ['sealed', 0],
    ['canvas saved', 1],
    ['committed', 2],
  ])('%s: is on the canvas after the next start, once', async (_step, further) => {
    const project = projectWaitingFor('image')
    const first = await project.opened()
    const result = succeeded(await first.run())
    // The steps add up: 0 stops at the seal, 1 also has the page's save, and 2 has both the save
    // and the commit.
    if (further >= 1) first.save(finishedCanvas('image', result))
    if (further >= 2) await first.commit(result)

    const next = project.launch()
    await next.reconcile()
    // Arrays in `toMatchObject` must agree in length, so `[{}]` demands exactly one version. A
    // result installed a second time after the restart would fail here.
    expect(next.savedNode()).toMatchObject({ generatedAssets: result.assets, artifactVersions: [{}] })
    expect([next.phases(), next.artifacts().length]).toEqual([[], 2])
  })

  it('sealed, on a canvas that has changed since: is among the retained results', async () => {
    const project = projectWaitingFor('image')
    const first = await project.opened()
    await first.run()
    // The node still waits, but its prompt is no longer the one that the result was made for.
    // Installing the picture would present it as the answer to the new prompt.
    first.save(waitingCanvas('image', { prompt: '改过' }))

    const next = project.launch()
    await next.reconcile()
    await next.open()
    expect(next.savedNode().generatedAsset).toBeUndefined()
    expect(await next.retained()).toMatchObject({ resources: [{ sourceNodeId: 'node' }, { sourceNodeId: 'node' }] })
  })
})

it('leaves nothing of a promoted group that a loss of power could take', async () => {
  const app = projectWaitingFor('image').launch()
  // Stopping at 2 lets the whole group through, so the check covers the renames of both files and
  // not just the journal entry.
  expect(await leftUnflushed(() => promoteUntil(app, 2))).toEqual([])
  expect(app.artifacts()).toHaveLength(2)
})

it('frees the space of what a dead process staged long ago, and touches nothing that may still be needed', async () => {
  const app = projectWaitingFor('image').launch()
  promoteUntil(app, 0)
  const folder = stagingFolderPath(app.root)
  // Listed while the folder holds only the files of the journaled group. These must outlast the
  // cleaning although they are made to look old below, because the journal still names them.
  const kept = readdirSync(folder)
  stagedAsset(app.root, 'image', 'old')
  const fresh = stagedAsset(app.root, 'image', 'fresh')
  putFile(join(folder, `media-run-${crypto.randomUUID()}.tmp`), '')
  putFile(join(folder, 'notes.png'), '')
  // Dates everything but the fresh file to one second after the epoch. Age then tells the fresh
  // file from the abandoned one, while the journaled files and `notes.png` have to be spared for
  // other reasons.
  for (const name of readdirSync(folder)) if (name !== fresh.stagingFileName) utimesSync(join(folder, name), 1, 1)
  // The group was journaled for canvas `a`, and this path now holds canvas `other`. It therefore
  // cannot be judged by this canvas and its staged files have to stay.
  putFile(join(app.root, FILE), { ...waitingCanvas('image'), workflow: { id: 'other' } })
  await app.reconcile()
  expect(new Set(readdirSync(folder))).toEqual(new Set([...kept, fresh.stagingFileName, 'notes.png']))
})

// All three places must agree before an unsealed group counts as installed. The node and its
// version without a run are not enough, and a canvas of another id proves nothing about the group.
it.each<[string, (assets: object[]) => object, object, string]>([
  ['node, version and run', (assets) => ({ artifactRuns: [{ sourcePrimaryNodeId: 'node', assets }] }), {}, 'finalized'],
  ['the node alone', () => ({}), {}, 'retained'],
  ['a file of another canvas', () => ({ nodes: [] }), { id: 'other' }, 'retained'],
])('keeps the files of an unsealed group that meets %s', async (_what, canvasWith, header, fate) => {
  const app = projectWaitingFor('image').launch()
  promoteUntil(app, 2)
  // Turns the journal's own entries into assets as a canvas records them, with the promoted path
  // as `path`, so that they match the group in every field taken over.
  const assets = readPendingEntries({ projectFolderPath: app.root })[0]!.assets.map((pending) => ({
    ...pending,
    path: pending.promotedRelativePath,
    generationAttemptId: ATTEMPT,
    parentTaskId: TASK,
  }))
  const data = { generatedAsset: assets[0], generatedAssets: assets, artifactVersions: [{ assets }] }
  const payload = waitingCanvas('image', data, canvasWith(assets))
  putFile(join(app.root, FILE), { ...payload, workflow: { ...payload.workflow, ...header } })
  // The computed key replaces one of the zeros: "finalized" expects `{ discarded: 0, finalized: 1,
  // retained: 0 }`.
  expect(await app.reconcile()).toEqual({ discarded: 0, finalized: 0, retained: 0, [fate]: 1 })
  expect(app.artifacts()).toHaveLength(2)
})

describe('a sealed result', () => {
  it('waits for the page, on the settlement schedule, and is committed once', async () => {
    const app = await projectWaitingFor('image').opened()
    const result = await app.run()
    const delays: number[] = []
    while (delays.length < 7) {
      const [fire, delayMs] = await vi.waitUntil(() => [...app.timers][0], { interval: 1, timeout: 20_000 })
      // Cleared before firing, because `fire` may set the next timer. The wait at the top of the
      // loop then finds only that new one.
      app.timers.clear()
      delays.push(delayMs)
      fire()
    }
    // Five growing delays, then 60,000 ms again and again: the result keeps waiting for its page
    // and is not given up after the short tries.
    expect(delays).toEqual([100, 250, 500, 1_000, 2_000, 60_000, 60_000])
    expect(await app.commit(result)).toMatchObject({ status: 'live-owner-required', retryMode: 'same-attempt' })

    app.save(finishedCanvas('image', result))
    // Commits that overlap share one answer, while one that comes after the end gets the same
    // receipt marked "duplicate". No timer may remain, or a settled lease would be tried again.
    const [committed, joined] = await Promise.all([app.commit(result), app.commit(result)])
    expect([committed.status, joined, app.timers.size]).toEqual(['disk-committed', committed, 0])
    expect(await app.commit(result)).toEqual({ ...committed, status: 'duplicate' })
    // Two notices in all, after seven fired timers and four commits, so a mere retry does not
    // announce a change.
    expect(app.page.received(CHANNELS.onRetainedResourcesChanged)).toHaveLength(2)
    // Holding the token is not enough: a second page that presents the right one is refused, since
    // the lease belongs to the sender that ran it.
    const stranger = app.bridge
      .openPage()
      .request(CHANNELS.commitGenerationResult, succeeded(result).generationCommitToken)
    await expect(stranger).rejects.toThrow('sender does not own this generation lease.')
  })

  it('is written into a canvas that no page shows, but never beneath a page that came back or lost its grant', async () => {
    const app = await projectWaitingFor('image').opened()
    const result = succeeded(await app.run())
    // Leaves the canvas and returns to it. The page now shows the waiting node again, and a write
    // to disk would be overtaken by what the page holds.
    await app.open('b')
    await app.open('a')
    expect((await app.commit(result)).status).toBe('live-owner-required')
    // Changing only the file's time makes the page's grant stale. The grant id is read before the
    // check below, because afterwards the sender has no context to read it from.
    utimesSync(join(app.root, FILE), 1, 1)
    const { sender } = app.page.event()
    const rootGrantId = app.storage.currentContextForSender(sender)!.grantId
    expect(await app.page.request(GRANTED_CANVAS_CHANNELS.holdsCanvasGrant, { rootGrantId })).toBe(false)
    expect(app.storage.currentContextForSender(sender)).toBeNull()
    // A page without a grant may still be showing the canvas, so a lost grant must not be taken
    // for an absent page. Only opening `b` below frees the canvas for the write.
    expect((await app.commit(result)).status).toBe('live-owner-required')
    await app.open('b')
    expect((await app.commit(result)).status).toBe('disk-committed')
    expect(app.savedNode()).toMatchObject({ runStatus: 'done', generatedAssets: result.assets })
    // The write must also end the waiting: a node that kept its execution key would still look
    // reserved by this attempt.
    expect(app.savedNode()).not.toHaveProperty('runExecutionKey')
    expect(app.phases()).toEqual([])
    expect((await app.retained({ workflowFileName: 'b.kelpflow.json' })).ok).toBe(true)
  })

  it('of a video is installed only by its page, also after a restart and with the measures that its player adds', async () => {
    const project = projectWaitingFor('video')
    const first = await project.opened()
    const sealed = succeeded(await first.run())
    await first.open('b')
    // Canvas `b` is open, so no page shows the video's canvas. A picture would be written to disk
    // at this point, but a video waits for its page.
    expect((await first.commit(sealed)).status).toBe('live-owner-required')

    const next = project.launch()
    await next.reconcile()
    await next.open()
    // From here a call to the service fails the test, so the resumed result can only come from the
    // seal.
    next.service.answer = () => expect.unreachable()
    const restored = succeeded(await next.resume())
    expect(restored).toMatchObject({ assets: sealed.assets, generationResultPolicy: 'media-result-v1' })
    // Resuming twice hands out the same token, so either answer can be used for the commit.
    expect(succeeded(await next.resume()).generationCommitToken).toBe(restored.generationCommitToken)
    // The page adds width, height and duration before it saves. These fields are absent from the
    // sealed assets and must not make the comparison fail.
    next.save(finishedCanvas('video', restored, { width: 640, height: 360, durationMs: 5_000 }))
    expect((await next.commit(restored)).status).toBe('disk-committed')
    expect(next.phases()).toEqual([])
  })

  it.each([
    ['renamed', renameSync, { errorCode: 'MEDIA_RESULT_RECOVERY_REQUIRED' }],
    ['copied', (from: string, to: string) => cpSync(from, to, { recursive: true }), { ok: true }],
  ])('does not keep its node waiting once the folder is %s', async (_how, move, answer) => {
    const project = projectWaitingFor('video')
    const first = await project.opened()
    await first.run()
    // Puts the waiting node back on disk although its result is sealed, as if the page had not
    // installed it before the folder moved.
    first.save(waitingCanvas('video', { runAsyncTaskId: TASK }))
    move(first.root, join(project.base, '别处'))

    const next = await project.opened(join(project.base, '别处'))
    expect(await next.resume()).toMatchObject(answer)
    // Moved or copied, both files remain listed and nothing is paid for again. Only the answer to
    // the resume differs: a renamed folder asks for recovery, a copied one delivers.
    expect([await next.retained(), next.service.paidRequests]).toMatchObject([{ resources: { length: 2 } }, 0])
  })

  it('of a transcription has no files, and gives its text back after a restart', async () => {
    const project = projectWaitingFor('audio')
    const first = await project.opened()
    const resultPolicy = 'text-result-v1'
    const node = { inputSignature: 'input', nodeId: 'node', nodeType: 'audio', workflowScopeKey: `${first.root}::a` }
    const request = { generationCommitBinding: { ...node, resultPolicy } }
    first.save(waitingCanvas('audio', { runResultPolicy: resultPolicy }))
    // The text begins with a space and ends with a line break, so a seal that trimmed its output
    // would be noticed after the restart.
    first.service.answer = () => ({ ok: true, output: ' 你好\n', taskId: TASK })
    await first.run(request)

    const next = await project.opened()
    // The new application has run nothing itself, so the output has to be the sealed text.
    const restored = await next.run({ ...request, recoverOnly: true })
    expect(restored).toMatchObject({ output: ' 你好\n', assets: [], generationResultPolicy: resultPolicy })
    // A restored text is no more installed than a fresh one: its page still has to save it before
    // the commit can succeed.
    expect((await next.commit(restored)).status).toBe('live-owner-required')
  })

  it('with more than 256 files is listed in part', async () => {
    const app = await projectWaitingFor('image').opened()
    // One file more than a listing holds, so 256 come back and `truncated` is set. The file left
    // out is not counted as unavailable, since nothing is wrong with it.
    const assets = Array.from({ length: 257 }, (_, index) => stagedAsset(app.root, 'image', String(index)))
    app.service.answer = () => ({ ok: true, output: '', taskId: TASK, assets })
    await app.run()
    // Both requests start in the same turn. The second meets the first still at work and is turned
    // away, not queued.
    const [listed, overlapping] = await Promise.all([app.retained(), app.retained()])
    expect(listed).toMatchObject({ resources: { length: 256 }, truncated: true, unavailableCount: 0 })
    expect(overlapping).toEqual({ ok: false, errorCode: 'GENERATION_RESOURCES_BUSY' })
  })

  it('whose node was deleted is retained, blocks nothing, and survives a rename of the folder', async () => {
    const project = projectWaitingFor('video')
    const first = await project.opened()
    const result = await first.run()
    first.save(testCanvas('a'))
    expect(await first.commit(result)).toMatchObject({ status: 'target-missing', retryMode: 'none' })
    // The missing target does not settle the work by itself. Only the release does, and the files
    // outlive it, as the listing further down shows.
    expect(readGenerationWork(first.root)).toBe('active')
    await first.release(result)
    expect(readGenerationWork(first.root)).toBe('settled')

    const renamed = join(project.base, '改名')
    renameSync(first.root, renamed)
    putFile(join(renamed, FILE), waitingCanvas('video'))
    const next = project.launch(renamed)
    await next.reconcile()
    await next.open()
    const listed = await next.retained()
    const resources = listed.ok ? listed.resources : []
    // The ids are made from the attempt and the file, not from the folder, so they stay the same
    // after the rename.
    expect(resources.map(({ id }) => id)).toEqual([`retained:${ATTEMPT}:one`, `retained:${ATTEMPT}:two`])
    // Other content under the same name is no longer the sealed file. It leaves the list and is
    // counted as unavailable, while its neighbour stays listed.
    writeFileSync(resources[0]!.asset.path, 'edited')
    expect(await next.retained()).toMatchObject({ resources: [resources[1]], unavailableCount: 1, truncated: false })
    expect((await next.run()).ok).toBe(true)
  })
})

describe('a run', () => {
  const group = { groups: [{ id: 'group', nodeIds: ['node'], locked: true }] }

  it.each<[string, object, object, string]>([
    ['a locked group', {}, group, 'CLIENT_GENERATION_RESERVATION_MISMATCH'],
    ['another attempt', { runExecutionKey: 'other' }, {}, 'CLIENT_GENERATION_RECOVERY_REQUIRED'],
    ['an earlier task', { runAsyncTaskId: TASK }, {}, 'CLIENT_GENERATION_RECOVERY_REQUIRED'],
    ['a waiting result', { pendingGeneratedArtifact: {} }, {}, 'CLIENT_GENERATION_RECOVERY_REQUIRED'],
    ['the assistant as owner', { runOwner: 'assistant' }, {}, 'CLIENT_GENERATION_RESERVATION_MISMATCH'],
    ['more than 8 MiB', { prompt: 'x'.repeat(8_388_608) }, {}, 'CLIENT_GENERATION_STORAGE_UNAVAILABLE'],
  ])(
    'sends nothing when the canvas has come to hold %s by the time of the post',
    async (_what, data, canvas, errorCode) => {
      // The run is admitted with a sound canvas, and `beforePost` changes it just before the
      // request would go out. A check made only at admission would let the paid request through.
      // For the size row, the prompt alone is 8 × 1,048,576 characters, so the rest of the canvas
      // takes the file over the limit.
      const app = await projectWaitingFor('image').opened()
      app.service.beforePost = () => app.save(waitingCanvas('image', data, canvas))
      expect(await app.run()).toMatchObject({ ok: false, errorCode, upstreamCalled: false, executionIdentity: {} })
      expect(app.service.paidRequests).toBe(0)
    },
  )

  it('waits for a save that is half done at the time of the post', async () => {
    const app = await projectWaitingFor('image').opened()
    app.service.beforePost = () => {
      const gate = tryAcquireCanonicalObjects([app.root])!
      // Not awaited, so the post goes on while the save is half done: the new file is on disk, but
      // storage has not yet been told. The gate is released only after the refresh, and a run that
      // looked earlier would find a canvas that does not fit its grant.
      void app.storage.duringOwnWrite(app.root, async () => {
        putFile(join(app.root, FILE), waitingCanvas('image', { title: '新' }))
        await new Promise(setImmediate)
        app.storage.refreshAfterSave(app.page.event(), app.root)
        gate.release()
      })
    }
    expect((await app.run()).ok).toBe(true)
  })

  it('is the only one of its node, and its failure after the post is never a refusal', async () => {
    const app = await projectWaitingFor('image').opened()
    let second: unknown
    app.service.answer = async () => {
      // Starts inside the first run's request, when that run has posted but has no answer yet. The
      // node must still be taken, and the second run refused without a post.
      second = await app.run()
      throw new Error('connection lost')
    }
    const failure = await app.run()
    expect(second).toMatchObject({ errorCode: 'CLIENT_GENERATION_NODE_BUSY', upstreamCalled: false })
    expect(failure).toMatchObject({ errorCode: 'CLIENT_GENERATION_OUTCOME_UNKNOWN' })
    // Once the request has gone out, a lost connection says nothing about whether the task was
    // accepted. The failure must therefore not carry `upstreamCalled: false`, which would invite a
    // second payment.
    expect([failure, app.service.paidRequests]).toEqual([expect.not.objectContaining({ upstreamCalled: false }), 1])
  })

  it('is delivered although the computer learns the right date meanwhile', async () => {
    // Taken before the spy replaces it. The mock would otherwise call itself without end.
    const { now } = Date
    let correction = 0
    const date = vi.spyOn(Date, 'now').mockImplementation(() => now() + correction)
    onTestFinished(() => date.mockRestore())
    const app = await projectWaitingFor('image').opened()
    const { answer } = app.service
    // Moves the clock on by 1e11 ms, more than three years, in the middle of the run. A lease
    // whose age was taken from the wall clock would have expired before its result arrived.
    app.service.answer = () => ((correction = 1e11), answer())
    expect((await app.run()).ok).toBe(true)
  })

  it('whose picture is answered at once, without a task, has it delivered', async () => {
    const app = await projectWaitingFor('image').opened()
    // Neither the asset nor the reply names a task, so the group has to be matched and committed
    // without one.
    const asset = { ...stagedAsset(app.root, 'image', 'one'), parentTaskId: undefined }
    app.service.answer = () => ({ ok: true, output: '', assets: [asset] })
    const result = await app.run()
    app.save(finishedCanvas('image', result))
    expect((await app.commit(result)).status).toBe('disk-committed')
  })

  it('that ends before the seal of files without a task to fetch them from leaves them among the artifacts', async () => {
    const app = await projectWaitingFor('image').opened()
    let leaseId = ''
    // The promotion below must be journaled under the lease of the run in progress, and its id
    // becomes known here through the recorded events.
    app.diagnostics.recordGenerationEvents = ({ commitLeaseId }) => (leaseId = commitLeaseId)
    app.service.answer = () => {
      promoteUntil(app, 2, leaseId, 'inline-run:r1')
      return { ok: false, error: '' }
    }
    await app.run()
    // Polled because the lease may still hold its files for a moment after the run has failed.
    // These files cannot be fetched a second time, so the group is finalized and not discarded.
    await expect.poll(app.reconcile, { timeout: 20_000 }).toMatchObject({ finalized: 1 })
    expect([app.phases(), app.artifacts().length]).toEqual([[], 2])
  })

  it('is refused before it is paid for when the journal cannot be read', async () => {
    const app = await projectWaitingFor('image').opened()
    // A lone brace is not valid JSON. A result could not be journaled in this state, so the run
    // has to stop before the money is spent.
    putFile(journalFilePath({ projectFolderPath: app.root }), '{')
    expect(await app.run()).toMatchObject({ errorCode: 'CLIENT_GENERATION_PREPARE_FAILED', upstreamCalled: false })
    expect(await app.retained()).toEqual({ ok: false, errorCode: 'GENERATION_RESOURCES_UNAVAILABLE' })
    expect(app.service.paidRequests).toBe(0)
  })

  it.each<['image' | 'video', object, string]>([
    ['image', { sizeBytes: 1 }, '结果不匹配'],
    ['image', { asyncTaskId: 'other' }, '结果不匹配'],
    ['image', { path: '/etc/hostname' }, '结果不匹配'],
    ['video', { mimeType: 'video/webm' }, '结果不匹配'],
    ['video', { stagingFileName: 'other.mp4' }, '结果不匹配'],
    ['image', { stagingFileName: undefined }, '素材保存失败'],
  ])('keeps a %s with %j out of the artifacts', async (kind, change, title) => {
    const app = await projectWaitingFor(kind).opened()
    // Only the second asset is altered. The first is sound and still must not reach the artifacts,
    // because a group is taken whole or not at all.
    const assets = [stagedAsset(app.root, kind, 'one'), { ...stagedAsset(app.root, kind, 'two'), ...change }]
    app.service.answer = () => ({ ok: true, output: '', taskId: TASK, assets })
    expect(await app.run()).toMatchObject({ ok: false, error: expect.stringContaining(title) })
    expect([app.phases(), app.artifacts()]).toEqual([[], []])
  })

  it('is not fetched twice by a resume that arrives between promotion and seal', async () => {
    const app = await projectWaitingFor('image').opened()
    let resumed: Promise<unknown> | undefined
    app.diagnostics.recordGenerationEvents = (_lease, events) => {
      // The resume is started at the moment when the files are promoted but not sealed, and is
      // awaited only after the run. It must find the node busy, since a lookup for a seal would
      // come back empty and lead to a second download.
      if (events.some(({ stage }) => stage === 'staged')) resumed = app.resume()
    }
    expect((await app.run()).ok).toBe(true)
    expect(await resumed).toMatchObject({ errorCode: 'CLIENT_GENERATION_NODE_BUSY' })
    expect([app.phases(), app.artifacts().length]).toEqual([['sealed-recoverable'], 2])
  })

  it('keeps its promoted files when a canvas is opened before its seal', async () => {
    const app = await projectWaitingFor('image').opened()
    let leaseId = ''
    app.diagnostics.recordGenerationEvents = ({ commitLeaseId }) => (leaseId = commitLeaseId)
    app.service.answer = async () => {
      promoteUntil(app, 2, leaseId)
      // An unsealed group from a dead process would be cleared here. This one belongs to a living
      // lease, so it is left alone and counted as retained.
      expect(await app.reconcile()).toEqual({ discarded: 0, finalized: 0, retained: 1 })
      // Carries the number of artifacts out in the error text, so that the check below sees how
      // many there were before the failed run gave them up.
      return { ok: false, error: String(app.artifacts().length) }
    }
    expect(await app.run()).toMatchObject({ error: '2' })
    // The files are given up after the answer, not before it. An empty journal marks the end of
    // that work, and only then can the artifacts be expected to be gone.
    await vi.waitUntil(() => app.phases().length === 0, { timeout: 20_000 })
    expect(app.artifacts()).toEqual([])
  })
})

// An unknown key or an absent canvas makes the request itself invalid. A well-formed request for a
// canvas or grant that the page does not hold is a changed context instead.
it.each<[string, object, string]>([
  ['another key', { limit: 1 }, 'REQUEST_INVALID'],
  ['no canvas', { workflowFileName: undefined }, 'REQUEST_INVALID'],
  ['another canvas', { workflowFileName: 'b.kelpflow.json' }, 'CONTEXT_CHANGED'],
  ['another grant', { rootGrantId: 'other' }, 'CONTEXT_CHANGED'],
])('refuses to list retained results for a request with %s', async (_what, fields, reason) => {
  const app = await projectWaitingFor('image').opened()
  expect(await app.retained(fields)).toEqual({ ok: false, errorCode: `GENERATION_RESOURCES_${reason}` })
})
