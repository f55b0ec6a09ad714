/*
 * Runs the image and video controllers against a live test session, fake timers and a stub bridge.
 * `setUp` makes one priced node and records saves, submissions, recoveries, commits, releases and
 * cancels in a single log, so the tests can assert their order. A run stays open until the test
 * answers it through `succeed` or `fail`, which leaves room for edits, gestures or disposal in
 * between. `pressed` adds the first press, and the mutable `world` changes what the stubs answer
 * later.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { projectImagePresentation } from '#shared/canvas/presentation/generation-presentations.ts'
import { testAsset, testSession } from '#shared/canvas/testing.ts'
import type { GenerationNodeData, MediaKind } from '#shared/canvas/types.ts'
import type {
  NodeExecutionFailure,
  NodeExecutionResult,
  NodeRunProgressEvent,
} from '#shared/generation/requests/answers.ts'
import { catalogModel, generationNode } from '#shared/generation/requests/testing.ts'
import type { NodeExecutionRequest } from '#shared/generation/requests/types.ts'
import { deriveNodeRunFeedback } from '../feedback/node-feedback.ts'
import { PREVIEW_DELAY_MS, type QuoteConfiguration } from '../quotes/quote-owner.ts'
import { liveNodeData } from '../runs/node-access.ts'
import { createImageNodeController } from './image-controller.ts'
import type { NodeController, NodeControllerNeeds } from './node-controller.ts'
import { createVideoNodeController } from './video-controller.ts'

beforeEach(() => void vi.useFakeTimers())

/**
 * Advancing by zero runs due timers and lets queued promise callbacks finish without moving the
 * clock.
 */
const settle = () => vi.advanceTimersByTimeAsync(0)

/** One priced node; `log` lists what reached the main process, with the node's state at each save. */
async function setUp<Controller extends Pick<NodeController, 'quote' | 'getQuoteOwner'>>(
  kind: MediaKind,
  create: (needs: NodeControllerNeeds) => Controller,
  data: object = {},
) {
  const { session } = testSession({
    nodes: [generationNode('n', kind, { modelId: 'model', specId: 'spec', prompt: '山', ...data })],
  })
  // Reads the node afresh on each call, so assertions see the present state and not the one at
  // set-up.
  const node = () => liveNodeData(session, 'n') as GenerationNodeData & Record<string, unknown>
  const log: string[] = []
  /** What the main process would be told of pictures, with the last entry of the log at that moment. */
  const reports: unknown[] = []
  // `push` returns the new length, so the comparison is always true and the stub answers each
  // report with true. Pairing a report with the last log entry shows between which two steps it
  // was made.
  const noteReport = (report: object) => reports.push([log.at(-1), report]) > 0
  const runs: { request: NodeExecutionRequest; answer: (result: NodeExecutionResult) => void }[] = []
  const listeners = new Set<(progress: NodeRunProgressEvent) => void>()
  // The stubs read these fields when they are called, so a test can alter the price or make saves
  // fail halfway through.
  const world = { price: 8, saves: true, isCanvasKept: false }
  // The entry text is built at the call but pushed after the answer resolves. A save therefore
  // shows the status the node had when saving began, and a report made right after the call still
  // sees the preceding entry.
  const note = <Answer>(entry: string, answer: Answer) => Promise.resolve(answer).finally(() => log.push(entry))
  const controller = create({
    session,
    workflowScopeKey: 'scope',
    projectFolderPath: '/project',
    getWorkflowTitle: () => '画布',
    getModels: () => [
      catalogModel([{ id: 'spec', title: '标准', available: true }], { allowedTaskTypes: [`${kind}.generate`] }),
    ],
    refreshModels: async () => true,
    isCanvasShown: () => true,
    isCanvasKept: () => world.isCanvasKept,
    // A false answer stands for a canvas that could not be saved.
    persist: () => note(`save ${node()?.runStatus}`, world.saves),
    onRunSettled() {},
    imageReports: {
      beginAttempt: (nodeId, attemptId) => noteReport({ nodeId, attemptId }),
      trackRuntimeApplied: noteReport,
      trackRuntimeRejected: noteReport,
    },
    bridge: {
      quoteNodeExecution: async ({ requestId }) => ({
        ok: true,
        requestId,
        quote: { costPoints: world.price, quoteKind: 'exact' },
      }),
      // The promise is parked in `runs` and resolves only when a test answers it, which keeps the
      // run in progress for as long as needed.
      runNodeExecution: (request) =>
        new Promise((answer) => {
          log.push(request.recoverOnly ? 'recover' : 'submit')
          runs.push({ request, answer })
        }),
      onNodeExecutionProgress(listener) {
        listeners.add(listener)
        return () => void listeners.delete(listener)
      },
      commitGenerationResult: () => note('commit', { status: 'disk-committed', retryMode: 'none' } as never),
      releaseGenerationResult: () => note('release', { revoked: true } as never),
      cancelCloudRuntimeTask: () => note('cancel', { ok: true } as const),
    },
  })
  const owner = controller.getQuoteOwner('n')
  // Calling it again with a change replaces the configuration but keeps the other defaults, which
  // is how a test switches the account session alone.
  const configure = (change: Partial<QuoteConfiguration> = {}) =>
    owner.configure({
      available: true,
      enabled: true,
      quoteKey: 'q',
      priceKey: 'p',
      session: 's',
      requestQuote: (id, preview) => controller.quote('n', {}, id, preview),
      ...change,
    })
  configure()
  owner.attach()
  // Lets the delayed preview quote arrive, so a fee of 8 is known before the test begins. The
  // cases with a raised price depend on that earlier fee.
  await vi.advanceTimersByTimeAsync(PREVIEW_DELAY_MS)

  // Answers the latest run only; calling it before anything was sent throws.
  async function answer(result: NodeExecutionResult) {
    runs.at(-1)!.answer(result)
    await settle()
  }

  return {
    session,
    controller,
    owner,
    configure,
    node,
    log,
    reports,
    world,
    runs,
    async progress(fields: Partial<NodeRunProgressEvent> = {}) {
      // The identity is copied from the latest request so that the event belongs to that run;
      // `fields` is spread last and may override it.
      const { executionIdentity } = runs.at(-1)!.request
      for (const listener of listeners)
        listener({ kind, nodeId: 'n', stage: 'processing', taskId: 'task', executionIdentity, ...fields })
      await settle()
    },
    fail: (failure: Partial<NodeExecutionFailure>) => answer({ ok: false, error: '点数不足。', ...failure }),
    // The argument changes the parent task of the asset alone, while the answer itself still names
    // `task`. With `other` the two disagree, which is the mismatch the image controller rejects.
    succeed: (parentTaskId = 'task') =>
      answer({
        ok: true,
        output: '',
        taskId: 'task',
        completedAt: 5,
        generationCommitToken: 'token',
        generationPresentationToken: 'report',
        assets: [testAsset('result', kind, { parentTaskId })],
        generationResultPolicy: kind === 'video' ? 'media-result-v1' : undefined,
      }),
  }
}

async function pressed<Controller extends NodeController<'image'> | NodeController<'video'>>(
  kind: MediaKind,
  create: (needs: NodeControllerNeeds) => Controller,
) {
  const scene = await setUp(kind, create)
  // The promise of the press is dropped and only queued work is drained, because the stub's run
  // does not end until the test answers it.
  const press = () => {
    void scene.controller.press('n')
    return settle()
  }
  await press()
  return { ...scene, press }
}

type ImageScene = Awaited<ReturnType<typeof setUp<NodeController<'image'>>>>

const runningImage = () => pressed('image', createImageNodeController)

describe('a press', () => {
  it('saves the reservation before it sends, the task at once, and the result before it commits', async () => {
    const { log, reports, runs, node, progress, succeed, session } = await runningImage()
    await progress()
    const { sceneRevision } = session.sceneStore.getSnapshot()
    // 1.7 lies above full progress: the node must show 1. The scene revision must stay the same,
    // so a mere progress tick does not count as a change of the document.
    await progress({ progress: 1.7 })
    expect([node().runProgress, session.sceneStore.getSnapshot().sceneRevision]).toEqual([1, sceneRevision])
    await succeed()
    // The third `save running` belongs to the first progress event, which names the task. The
    // second event adds no save.
    expect(log).toEqual(['save queued', 'save running', 'submit', 'save running', 'save done', 'commit'])
    expect(node()).toMatchObject({ runStatus: 'done', generatedAsset: { id: 'result' } })
    // The execution key marks an attempt that is still open and must be gone once the result is
    // in.
    expect(node()).not.toHaveProperty('runExecutionKey')
    const attempt = { nodeId: 'n', attemptId: runs[0]!.request.executionIdentity.generationAttemptId }
    const sourceIdentity = projectImagePresentation(
      session.sceneStore.getSnapshot().nodesById.get('n')!,
      'scope',
    )!.resultSourceIdentity
    // The first report falls between the queued and the running save. The second is made when the
    // picture is applied, before `save done` has been logged.
    expect(reports).toEqual([
      ['save queued', attempt],
      ['save running', { ...attempt, presentationToken: 'report', sourceIdentity, contentChanged: undefined }],
    ])
  })

  // The number is how many requests reach the bridge: one when the press is left alone, none when
  // something intervenes while it waits.
  it.each<[string, number, (scene: ImageScene) => unknown]>([
    ['nothing else', 1, () => {}],
    ['a second press', 0, ({ controller }) => void controller.press('n')],
    ['an edit', 0, ({ controller }) => controller.patch('n', { prompt: '海' })],
    ['leaving the canvas', 0, ({ controller }) => controller.dispose()],
    ['another account', 0, ({ configure }) => configure({ session: 'other' })],
    [
      'a higher price',
      0,
      ({ world, owner }) => {
        world.price = 9
        owner.refresh()
      },
    ],
  ])('that waits for the camera, followed by %s, sends %i', async (_, sent, interfere) => {
    const scene = await setUp<NodeController<'image'>>('image', createImageNodeController)
    const { controller, session, runs } = scene
    // An open gesture plays the part of the camera movement that holds the press back.
    session.sceneStore.beginGesture({ gestureId: 'reveal', changedIds: [] })
    void controller.press('n')
    interfere(scene)
    // Gives a refreshed quote time to arrive, which the case with the higher price needs.
    await vi.advanceTimersByTimeAsync(PREVIEW_DELAY_MS)
    session.sceneStore.cancelGesture('reveal')
    // The next gesture opens before the waiting press can resume, so the press finds the scene
    // busy again. It must still send exactly once after that gesture has ended too.
    session.sceneStore.beginGesture({ gestureId: 'its successor', changedIds: [] })
    await settle()
    session.sceneStore.cancelGesture('its successor')
    await settle()
    expect(runs).toHaveLength(sent)
    // An undefined status shows that a dropped press did not even mark the node as queued.
    expect(scene.node().runStatus).toBe(sent ? 'running' : undefined)
  })

  it('asks again when the fee is not the one that was shown, until that quote expires', async () => {
    const { controller, owner, world, log, node } = await setUp('image', createImageNodeController)
    // The fee of 8 is already on show, so the press meets a different one: it displays 9, asks for
    // confirmation and reserves nothing.
    world.price = 9
    await controller.press('n')
    expect([owner.getSnapshot().needsConfirmation, owner.getSnapshot().label, node().runStatus]).toEqual([
      true,
      '9 点',
      undefined,
    ])
    // A minute on the fake clock is enough for the shown quote to expire.
    await vi.advanceTimersByTimeAsync(60_000)
    expect(owner.getSnapshot().label).toBe('报价已过期')
    // After the expiry a press brings a fee of 10 that was not shown before, so it sends nothing.
    // The press after it finds the same fee of 10 and submits.
    world.price = 10
    await controller.press('n')
    expect(log).not.toContain('submit')
    void controller.press('n')
    await settle()
    expect(log).toContain('submit')
  })

  it.each<[string, (scene: ImageScene) => unknown]>([
    ['a second press', ({ controller }) => controller.press('n')],
    ['an edit', ({ controller }) => controller.patch('n', { prompt: '海' })],
    ['a canvas that cannot be saved', ({ world }) => (world.saves = false)],
  ])('sends nothing after %s during the preparation, and leaves the node free', async (_, interfere) => {
    const scene = await setUp<NodeController<'image'>>('image', createImageNodeController)
    void scene.controller.press('n')
    // Nothing is drained between the press and the interference, so the change lands while the
    // press is still preparing.
    await interfere(scene)
    await settle()
    expect(scene.log).not.toContain('submit')
    // The fallback covers a node that has no status; what matters is that no reservation is left
    // to block the next press.
    expect(scene.node().runStatus ?? 'idle').not.toMatch(/queued|running/)
    expect(scene.node()).not.toHaveProperty('runExecutionKey')
  })
})

describe('a failed run', () => {
  // The cast lets a matcher stand in the message column. The test below compares with this very
  // object, so the rows that use it are the ones where `mayHavePaid` must be true.
  const MAY_HAVE_PAID = expect.stringContaining('点数可能已经扣除') as string

  // The columns are the failure, whether a progress event named the task beforehand, the message
  // shown, and the last log entry after another press. A known task leads to `recover` even if
  // only the failure names it, unless the service declared it terminal. Without a known task the
  // next press submits anew.
  it.each<[string, Partial<NodeExecutionFailure>, boolean, string, string]>([
    ['was refused before sending', { upstreamCalled: false }, false, '点数不足。', 'submit'],
    ['was refused by the service', { statusCode: 402, retryMode: 'none' }, false, '点数不足。', 'submit'],
    ['lost its answer', { retryMode: 'none' }, false, MAY_HAVE_PAID, 'submit'],
    [
      'met its own request',
      { retryMode: 'none', statusCode: 409, errorCode: 'RUNTIME_CLIENT_RUN_ID_CONFLICT' },
      false,
      MAY_HAVE_PAID,
      'submit',
    ],
    ['lost its wait', { statusCode: 500 }, true, '结果尚未同步，原请求已保留。', 'recover'],
    ['names its task only in the failure', { taskId: 'task' }, false, '结果尚未同步，原请求已保留。', 'recover'],
    ['ended at the service', { taskDisposition: 'terminal' }, true, '点数不足。', 'submit'],
  ])('that %s says so, and the next press goes on', async (_, failure, taskKnown, message, next) => {
    const { controller, progress, fail, press, log, session } = await runningImage()
    if (taskKnown) await progress()
    await fail(failure)
    // `toEqual` is needed because the expected message may be a matcher and not plain text.
    expect(deriveNodeRunFeedback(session.sceneStore.getSnapshot().nodesById.get('n')!, false)?.message).toEqual(message)
    expect(controller.mayHavePaid('n')).toBe(message === MAY_HAVE_PAID)
    // Emptied so that the last entry can only come from the second press.
    log.length = 0
    await press()
    expect(log.at(-1)).toBe(next)
  })
})

describe('a result', () => {
  type Running = Awaited<ReturnType<typeof runningImage>>
  // The first row edits the prompt before the answer arrives; the second leaves the input alone
  // but delivers an asset that names another task.
  it.each<[string, (scene: Running) => Promise<void>]>([
    ['whose input has changed', ({ controller, succeed }) => (controller.patch('n', { prompt: '海' }), succeed())],
    ['of another task', ({ succeed }) => succeed('other')],
  ])('%s is released and leaves the node free', async (_, finish) => {
    const scene = await runningImage()
    await scene.progress()
    await finish(scene)
    // The node's error state is saved before the result is released, so the node is already free
    // when the result is given up.
    expect(scene.log.slice(-2)).toEqual(['save error', 'release'])
    expect(scene.reports[1]).toMatchObject(['save running', { nodeId: 'n', presentationToken: 'report' }])
    // With `isRecoverOnly` false, the next press is not limited to fetching the released result
    // again.
    expect([scene.node().generatedAsset, scene.controller.isRecoverOnly('n')]).toEqual([undefined, false])
  })

  it('waits for the end of a gesture', async () => {
    const { session, succeed, node } = await runningImage()
    session.sceneStore.beginGesture({ gestureId: 'drag', changedIds: ['n'] })
    await succeed()
    // The answer is already in, but the node keeps its running state while the gesture is open;
    // the result is written after the gesture ends.
    expect(node().runStatus).toBe('running')
    session.sceneStore.cancelGesture('drag')
    await settle()
    expect(node().runStatus).toBe('done')
  })

  it.each([
    ['is cancelled when its canvas is left', false, ['cancel']],
    ['goes on when the canvas only has to be shown anew', true, []],
  ])('is left to the main process; a picture %s', async (_, isKept, requests) => {
    const { controller, progress, succeed, log, world } = await runningImage()
    // Names the task first, since cancelling at the service is done by task id.
    await progress()
    log.length = 0
    world.isCanvasKept = isKept
    controller.dispose()
    // The answer arrives after disposal and must add no save, commit or release, whether or not
    // the canvas is kept.
    await succeed()
    expect(log).toEqual(requests)
  })
})

it.each<[string, object]>([
  ['whose model is gone', { modelId: 'withdrawn' }],
  ['whose prompt has grown too long to be sent', { prompt: '山'.repeat(40_000) }],
])('an earlier picture %s is still fetched', async (_, data) => {
  // A stored error with a task id and an execution key describes an attempt whose result can still
  // be fetched. Recovery must not depend on the model being in the catalog or on the prompt being
  // short enough to send.
  const stored = { runStatus: 'error', runAsyncTaskId: 'task', runExecutionKey: 'attempt', runInputSignature: 'input' }
  const { controller, log, runs } = await setUp('image', createImageNodeController, { ...stored, ...data })
  void controller.press('n')
  await settle()
  expect(log.at(-1)).toBe('recover')
  // The id comes from the stored node, so the recovery asks for the earlier task and not for a new
  // one.
  expect(runs[0]!.request.executionIdentity.expectedTaskId).toBe('task')
})

describe('a video', () => {
  // Gives empty text for a node that is not a video or has nothing pending, which lets the tests
  // compare tokens directly.
  const tokenOf = (data: GenerationNodeData) => (data.kind === 'video' && data.pendingGeneratedArtifact?.token) || ''

  it('becomes the result only when it plays; one that never plays is fetched once more and then given up', async () => {
    const { controller, succeed, node, log, press } = await pressed('video', createVideoNodeController)
    await succeed()
    // A finished video is only pending at first: no result is set, and a token that is not its own
    // cannot promote it.
    expect([node().generatedAsset, controller.promotePendingVideo('n', 'other')]).toEqual([undefined, false])
    // The first rejection makes the next press recover the same result. The second rejection
    // releases it, and the press after that submits a new request.
    controller.rejectPendingVideo('n', tokenOf(node()))
    await press()
    await succeed()
    controller.rejectPendingVideo('n', tokenOf(node()))
    await press()
    await succeed()
    // Promotion with the matching token is what makes the third video the result and leads to the
    // single `commit` in the log.
    expect(controller.promotePendingVideo('n', tokenOf(node()))).toBe(true)
    await settle()
    expect(log.filter((entry) => !entry.startsWith('save'))).toEqual([
      'submit',
      'recover',
      'release',
      'submit',
      'commit',
    ])
    expect(node()).toMatchObject({ runStatus: 'done', generatedAsset: { id: 'result' } })
  })

  it.each([
    ['succeed', 'done'],
    ['fail', 'error'],
  ] as const)(
    'read back from the file stays pending until its recovery has answered: %s',
    async (outcome, runStatus) => {
      const first = await pressed('video', createVideoNodeController)
      await first.succeed()
      // A second scene starts from the node data the first one left behind, as a reload from the
      // file would.
      const reloaded = await setUp('video', createVideoNodeController, first.node())
      const { controller, node, log } = reloaded
      // Both calls must be refused while recovery is open, and together they start just one, as
      // the count of `recover` entries checks.
      for (const _press of [1, 2]) expect(controller.promotePendingVideo('n', tokenOf(node()))).toBe(false)
      await settle()
      expect([log.at(-1), log.filter((entry) => entry === 'recover').length]).toEqual(['recover', 1])
      // The pending video stays on the node during recovery, under the same token.
      expect(tokenOf(node())).toBe(tokenOf(first.node()))
      await (outcome === 'fail' ? reloaded.fail({}) : reloaded.succeed())
      controller.promotePendingVideo('n', tokenOf(node()))
      // Either way nothing stays pending: a successful recovery allows promotion to `done`, a
      // failed one ends in `error`.
      expect([node().runStatus, tokenOf(node())]).toEqual([runStatus, ''])
    },
  )

  it('whose submission got no answer does not offer to fetch it', async () => {
    const { controller, fail } = await pressed('video', createVideoNodeController)
    await fail({ retryMode: 'none' })
    // No task was named, so there is nothing to fetch, yet the node must still warn that points
    // may have been spent.
    expect([controller.isRecoverOnly('n'), controller.mayHavePaid('n')]).toEqual([false, true])
  })

  it('is resumed after a reload, asking again while the earlier wait still holds the node', async () => {
    const stored = {
      runStatus: 'running',
      runExecutionKey: 'attempt',
      runInputSignature: 'signature',
      runResultPolicy: 'media-result-v1',
    }
    const { controller, fail, log, node, runs } = await setUp('video', createVideoNodeController, stored)
    // The first call takes up one stored run; the second finds it already in hand and returns 0,
    // so no second wait is opened.
    expect([controller.resumePending(), controller.resumePending()]).toEqual([1, 0])
    await settle()
    // The busy code means that an earlier wait still holds the node. The run stays `running` and
    // is asked for again within the next 2000 ms.
    await fail({ errorCode: 'CLIENT_GENERATION_NODE_BUSY' })
    expect(node().runStatus).toBe('running')
    await vi.advanceTimersByTimeAsync(2000)
    // This code ends the recovery: the node turns to `error` and no further fetch is offered.
    await fail({ errorCode: 'MEDIA_RESULT_RECOVERY_IDENTITY_UNKNOWN' })
    expect(log).toEqual(['save running', 'recover', 'recover'])
    // The repeated request carries the stored execution key, so it remains the same attempt.
    expect(runs[1]!.request.executionIdentity.generationAttemptId).toBe('attempt')
    expect([node().runStatus, controller.isRecoverOnly('n')]).toEqual(['error', false])
  })
})
