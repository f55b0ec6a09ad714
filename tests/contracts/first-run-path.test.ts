/*
 * Tests the desktop side of the first run path, from a node on the canvas to a staged file,
 * against a running service. The helper connectRuntime signs in, loads the catalogue and offers
 * the steps of a generation: build a request, preview, quote, run and recover. One group checks
 * that results and prices agree for the kinds of media. The other checks that a paid request goes
 * out at most once whatever fails, and that an accepted task keeps its id so that its result can
 * be fetched later.
 */
import { existsSync, readFileSync } from 'node:fs'
import { describe, expect, it } from 'vitest'
import { images } from '#desktop/images.ts'
import { registerCloudRuntime } from '#main/generation/runs/task/register.ts'
import type { RunHooks } from '#main/generation/runs/task/runtime-request.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import type { Fault } from '#service/control/faults.ts'
import { ACCOUNT_CHANNELS } from '#shared/bridge/account.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import type { GeneratedAsset, NodeExecutionResult, NodeRunProgress } from '#shared/generation/requests/answers.ts'
import { codedError } from '#shared/kit/errors.ts'
import { COPY } from '#shared/models/failure-copy.ts'
import { compileCanvasV3ManualGenerationFromSaved } from '#shared/generation/requests/from-saved.ts'
import { generationNode, graphInto, modelConfigOf } from '#shared/generation/requests/testing.ts'
import { connectSignedIn } from './connection.ts'

const RUN = { method: 'POST', path: '/runtime/run' }
const UPLOAD = { method: 'POST', path: '/runtime/assets/upload' }
const POLL = { method: 'GET', path: '/runtime/tasks/*' }
const PICTURE = { modelId: 'tessary-image-sketch', specId: '1k', aspectRatio: '16:9', prompt: '雪山下的湖' }

/** A signed-in application whose pool holds the service's catalogue, with the page's own request builders. */
async function connectRuntime() {
  const connection = await connectSignedIn()
  const { cloud, service, userDataPath, page, session } = connection
  const { models } = await cloud.getCloudModelCatalog(session())
  const model = modelConfigOf(models)
  // The short polling interval keeps tests that wait for a task from taking long.
  const runtime = registerCloudRuntime({
    cloud,
    images,
    userDataPath,
    environment: { TESSARY_CLOUD_TASK_POLL_INTERVAL_MS: '20' },
  })
  // Passed as a function so that a run reads the session as it stands, for instance after a token
  // was renewed.
  const readSettings = () => ({ cloud: session(), model })
  const projectFolderPath = temporaryFolder()
  let attempts = 0
  // Signing in and loading the catalogue have sent requests already. Dropping them lets the tests
  // count from zero.
  service.clearRequests()

  // Places the node in a draft with one source node for each reference and compiles it as the page
  // would. What the main process needs is then added: the folder, the identity of the attempt and
  // the bytes of the references.
  function requestFor(kind: MediaKind, data: object, references: readonly GeneratedAsset[] = []) {
    // The index gives each source its id, so the first reference can be recognised as source-0 in
    // the request that reaches the service.
    const sources = references.map((asset, index) =>
      generationNode(`source-${index}`, asset.type as MediaKind, { generatedAsset: asset }),
    )
    const draft = graphInto(generationNode('node', kind, data), sources)
    const { request } = compileCanvasV3ManualGenerationFromSaved({
      draft,
      nodeId: 'node',
      model,
      workflowScopeKey: 'canvas',
    })
    // Each call takes the next attempt number. A test that quotes, runs or recovers one attempt
    // must therefore keep the request and not build it again.
    return {
      ...request,
      projectFolderPath,
      executionIdentity: { executionRequestId: 'request', generationAttemptId: `attempt-${(attempts += 1)}` },
      generationCommitBinding: { nodeType: kind, resultPolicy: kind === 'image' ? undefined : 'media-result-v1' },
      // As the canvas storage hands them over.
      referenceAssets: request.referenceAssets.map(({ path, ...asset }) => ({
        ...asset,
        __mainOwnedBytes: readFileSync(path),
      })),
    }
  }

  const run = (request: object, hooks?: RunHooks) => runtime.runDesktopNodeExecution(readSettings, request, hooks)
  return {
    ...connection,
    runtime,
    items: model.pool.items,
    requestFor,
    run,
    quote: (request: object) => runtime.quoteDesktopNodeExecution(readSettings, request),
    preview: (request: object) => runtime.previewDesktopNodePrice(readSettings, request),
    // Builds and runs in one step and throws when the run fails. Tests that expect a failure call
    // run themselves.
    generate: async (...node: Parameters<typeof requestFor>) => succeeded(await run(requestFor(...node))),
    // The session holds the wallet as last heard of, so the profile is requested first to bring
    // the balance up to date.
    async balance() {
      await page.request(ACCOUNT_CHANNELS.getProfile)
      return session().wallet!.balance
    },
  }
}

/**
 * Turns a failed result into an error with its code and text, so a test stops at the real cause
 * and not at a missing asset.
 */
function succeeded(result: NodeExecutionResult) {
  if (!result.ok) throw new Error(`${result.errorCode}: ${result.error}`)
  return { ...result, assets: result.assets ?? [] }
}

/**
 * Makes a copy that asks for the result of an existing task and keeps the identity of the attempt.
 * The id may be undefined, which the last test uses for a recovery with nothing to look for.
 */
function recoveryOf(request: { readonly node: { readonly generationSettings?: object } }, taskId: string | undefined) {
  const generationSettings = { ...request.node.generationSettings, recoverTaskId: taskId }
  return { ...request, recoverOnly: true, node: { ...request.node, generationSettings } }
}

describe('a node generation', () => {
  it.each<[string, MediaKind, object, object]>([
    ['a picture', 'image', PICTURE, { mimeType: 'image/png', width: 1376, height: 774 }],
    [
      'a picture on a chosen line',
      'image',
      { ...PICTURE, modelId: 'tessary-image-studio', lineId: 'economy' },
      { type: 'image' },
    ],
    [
      'a video of a model that also takes media runs',
      'video',
      { modelId: 'tessary-video-draft', specId: '480p', prompt: '云海' },
      { mimeType: 'video/mp4' },
    ],
    [
      'a video',
      'video',
      { modelId: 'tessary-video-motion', specId: '480p', durationId: '8s', prompt: '云海' },
      { mimeType: 'video/mp4' },
    ],
    [
      'speech',
      'audio',
      { modelId: 'tessary-speech-narrator', prompt: '你好', audioFormat: 'wav', audioSpeed: 1.37 },
      { mimeType: 'audio/wav' },
    ],
    ['music', 'audio', { modelId: 'tessary-music-score', prompt: '清晨' }, { type: 'audio' }],
  ])('stages %s for exactly the previewed and quoted price', async (_name, kind, data, expected) => {
    const { requestFor, preview, quote, run, balance, service } = await connectRuntime()
    const request = requestFor(kind, data)
    const previewed = await preview(request)
    // The preview has to find the price without sending a request, which can be checked only
    // before the quote below.
    expect(service.requests()).toEqual([])
    const before = await balance()
    const quoted = await quote(request)
    // If the preview failed, the expected quote would be false and the comparison would fail with
    // it.
    expect(quoted).toMatchObject({ quote: previewed.ok && previewed.quote })
    const progress: NodeRunProgress[] = []
    const { assets, taskId, executionIdentity } = succeeded(
      await run(request, { onRuntimeTask: (event) => progress.push(event) }),
    )

    // The asset carries the ids of its task and its attempt, which tie the file to the run that
    // paid for it.
    expect(assets).toMatchObject([
      { ...expected, parentTaskId: taskId, generationAttemptId: executionIdentity?.generationAttemptId },
    ])
    expect(assets[0]!.path).toContain('generation-staging')
    expect(existsSync(assets[0]!.path)).toBe(true)
    // The last report comes while the result is being turned into a local file, after the service
    // has finished its part.
    expect(progress.at(-1)).toMatchObject({ kind, nodeId: 'node', taskId, stage: 'materializing' })
    // The quote is compared with what actually left the wallet. The comparison allows for
    // rounding, since a difference such as 10000 - 9999.868 is not exactly 0.132 in floating
    // point.
    expect(quoted).toMatchObject({
      ok: true,
      quote: { costPoints: expect.closeTo(before - (await balance()), 6) as number },
    })
  })

  it('uploads a reference once for its quote and its run, and explains it to the model', async () => {
    const { generate, requestFor, quote, run, service } = await connectRuntime()
    // The reference is itself a generated picture, so one run has been sent before the edit. That
    // is why the edit is the second run request below.
    const request = requestFor(
      'image',
      { ...PICTURE, prompt: '@图1 改成夜景' },
      (await generate('image', PICTURE)).assets,
    )
    expect(await quote(request)).toMatchObject({ ok: true })
    succeeded(await run(request))

    // The quote and the run both need the reference, but the run must reuse what the quote
    // uploaded.
    expect(service.requests(UPLOAD)).toHaveLength(1)
    expect(service.requests(RUN)[1]!.body).toMatchObject({
      taskType: 'content-node.image.edit',
      input: { prompt: expect.stringContaining('- @「图1」对应图1，用户说明「改成夜景」') as string },
      referenceAssets: [{ title: '图1', type: 'image', sourceNodeId: 'source-0' }],
    })
  })

  it('takes the older actions on a finished grid, each sent once', async () => {
    const { generate, runtime, session, service } = await connectRuntime()
    const { taskId } = await generate('image', { ...PICTURE, modelId: 'tessary-image-quartet', specId: 'standard' })
    const act = (action: string) =>
      runtime.runMidjourneyAction(session(), {
        parentTaskId: taskId,
        action,
        index: 2,
        projectFolderPath: temporaryFolder(),
      })
    expect(await act('upscale')).toMatchObject({ ok: true, parentTaskId: taskId, assets: [{ width: 2752 }] })
    // A variation gives a new grid: the whole picture first and then its four candidates, the last
    // with index 4.
    expect(await act('variation')).toMatchObject({
      assets: [{ semanticRole: 'mj-grid' }, {}, {}, {}, { candidateIndex: 4 }],
    })
    const ACTION = { method: 'POST', path: '/runtime/midjourney/actions' }
    // The reroll reaches the service but its answer is lost. Three requests in total, one for each
    // action, show that it was not sent again.
    service.addFault({ kind: 'close-after', ...ACTION })
    expect(await act('reroll')).toMatchObject({ ok: false })
    expect(service.requests(ACTION)).toHaveLength(3)
  })

  it('marks the pictures of a grid model, and makes a video between two of them', async () => {
    const { generate, requestFor, run, service } = await connectRuntime()
    const { assets } = await generate('image', { ...PICTURE, modelId: 'tessary-image-quartet', specId: 'standard' })
    // The whole grid has no candidate index and is named by its role instead. The candidates count
    // from 1, so their index equals their place in the list.
    expect(assets.map((asset) => asset.candidateIndex ?? asset.semanticRole)).toEqual(['mj-grid', 1, 2, 3, 4])

    const video = {
      modelId: 'tessary-video-motion',
      specId: '480p',
      prompt: '推进',
      videoInputMode: 'first_last_frame',
    }
    // The slice holds one picture where a first and a last frame are needed. The run is refused
    // before anything is uploaded, and the result says that the service was not called.
    expect(await run(requestFor('video', video, assets.slice(1, 2)))).toMatchObject({
      error: '首尾帧需要 2 张有顺序的图片：首帧和尾帧。',
      upstreamCalled: false,
    })
    expect(service.requests(UPLOAD)).toEqual([])
    // Now the slice holds candidates 1 and 2, whose order decides which is the first frame and
    // which the last.
    expect((await generate('video', video, assets.slice(1, 3))).assets).toMatchObject([{ type: 'video' }])
  })

  it('transcribes generated speech', async () => {
    const { generate } = await connectRuntime()
    const speech = await generate('audio', { modelId: 'tessary-speech-narrator', prompt: '今天天气很好' })
    const { assets, output } = await generate('audio', { modelId: 'tessary-transcribe-scribe' }, speech.assets)
    // A transcript is delivered as text in the output, so an empty list of assets is a success
    // here.
    expect(assets).toEqual([])
    expect(output).not.toBe('')
  })

  it('renews an expired token before the paid request goes out', async () => {
    const { generate, settings, service } = await connectRuntime()
    const stored = settings.readSettingsFromDisk()
    // Only the stored expiry is moved to the past here. The call below makes the service refuse
    // the old token as well, so an unrenewed token could not get through.
    settings.writeSettingsToDisk({
      ...stored,
      cloud: { ...stored.cloud, accessTokenExpiresAt: new Date(0).toISOString() },
    })
    service.expireAccessTokens()
    await generate('image', PICTURE)
    // A single run request means that the token was renewed beforehand, not after a paid request
    // had been turned away.
    expect(service.requests(RUN)).toHaveLength(1)
  })

  it('streams a text answer without handing out credentials', async () => {
    const { runtime, items, session } = await connectRuntime()
    const deltas: string[] = []
    const writer = items.find(({ capability }) => capability === 'assistant')!
    const result = await runtime.runCloudRuntimeStream(session(), writer, { source: '写一句开场白' }, (delta) =>
      deltas.push(delta),
    )
    expect(result).toMatchObject({ output: deltas.join(''), deliveryCapability: 'streaming' })
    // The whole result is searched as text, so a token nested at some depth would be found too.
    expect(JSON.stringify(result)).not.toContain(session().accessToken)
  })
})

describe('paid work is sent once', () => {
  // Each row pairs a fault with what its result must say beyond the common expectations. The route
  // is filled in by the test, and the expectations of the row come last, so a row can demand a
  // more precise error text.
  it.each<[Fault, object]>([
    [{ kind: 'close-after' }, {}],
    [{ kind: 'close-before' }, {}],
    [{ kind: 'cut-off' }, {}],
    [{ kind: 'token-refused' }, { taskDisposition: 'terminal' }],
    [
      { kind: 'status', status: 402 },
      { taskDisposition: 'terminal', error: expect.stringContaining('余额') as string },
    ],
    [{ kind: 'status', status: 500 }, {}],
    [
      { kind: 'status', status: 429, body: { code: 'RUNTIME_CONCURRENCY_LIMIT', retryAfterSeconds: 90 } },
      { retryAfterSeconds: 90 },
    ],
    [{ kind: 'wrong-shape', body: {} }, {}],
    [{ kind: 'fail-task' }, { taskDisposition: 'terminal', terminalTaskStatus: 'failed' }],
  ])('when the submission meets %j', async (fault, expected) => {
    const { requestFor, run, service } = await connectRuntime()
    service.addFault({ ...RUN, ...fault })
    const result = await run(requestFor('image', PICTURE))
    // The pattern asks for at least one Chinese character, which a bare technical error in English
    // would not contain.
    expect(result).toMatchObject({
      ok: false,
      retryMode: 'none',
      error: expect.stringMatching(/[\u4e00-\u9fff]/) as string,
      ...expected,
    })
    // The request did go out, so the result must not claim otherwise. The check also passes when
    // the property is absent.
    expect(result).not.toHaveProperty('upstreamCalled', false)
    expect(service.requests(RUN)).toHaveLength(1)
  })

  // These faults strike after the run was accepted. The work is already paid for, so the way back
  // is the task's id and not a second submission.
  it.each<Fault>([
    { kind: 'status', status: 500 },
    { kind: 'status', status: 429 },
    { kind: 'status', status: 503, times: 6 },
    { kind: 'close-before', times: 6 },
    { kind: 'wrong-shape', body: {} },
    { kind: 'wrong-shape', body: { status: 'archiving' } },
  ])('and fetched by its id after the polls met %j', async (fault) => {
    const { requestFor, run, service } = await connectRuntime()
    const request = requestFor('image', PICTURE)
    const progress: NodeRunProgress[] = []
    service.addFault({ ...POLL, ...fault })
    const failed = await run(request, { onRuntimeTask: (event) => progress.push(event) })
    // The id from the first progress report must survive in the failed result, because the
    // recovery starts from it.
    expect(failed).toMatchObject({ ok: false, taskId: progress[0]!.taskId })
    // A terminal task would count as finished for good. A failed poll says nothing about how the
    // task ended.
    expect(failed).not.toHaveProperty('taskDisposition', 'terminal')

    // The recovery yields the picture while the number of run requests stays at one.
    expect(succeeded(await run(recoveryOf(request, failed.taskId))).assets).toHaveLength(1)
    expect(service.requests(RUN)).toHaveLength(1)
  })

  // Here the task or its file is refused outright. The user is told why, and the id is kept so
  // that fetching stays possible.
  it.each<[Fault, string]>([
    [{ ...POLL, kind: 'status', status: 404 }, '暂未找到原任务'],
    [{ ...POLL, kind: 'status', status: 410 }, '任务查询已过期'],
    [{ method: 'GET', path: '/runtime/assets/*', kind: 'status', status: 403 }, '素材下载失败'],
  ])('and keeps its task with the reason when it cannot be fetched: %j', async (fault, reason) => {
    const { requestFor, run, service } = await connectRuntime()
    service.addFault(fault)
    const failed = await run(requestFor('image', PICTURE))
    expect(failed).toMatchObject({ taskId: expect.any(String), error: expect.stringContaining(reason) })
    expect(failed).not.toHaveProperty('taskDisposition', 'terminal')
  })

  it('and keeps its task when the disk is full, and says so', async () => {
    const { requestFor, run } = await connectRuntime()
    // Both staging steps reject with the error code of a full disk, so the failure comes when the
    // picture is to be stored and the task already has its id.
    const full = () => Promise.reject(codedError('ENOSPC', 'no space left on device'))
    const staging = { stageGeneratedImage: full, discardStagedImage: full }
    const failed = await run(requestFor('image', PICTURE), { staging })
    expect(failed).toMatchObject({ taskId: expect.any(String), error: COPY.LOCAL_GENERATION_DISK_FULL.message })
  })

  it('or not at all: stopped, refused by its owner, or with nothing to recover', async () => {
    const { requestFor, run, service } = await connectRuntime()
    const request = requestFor('image', PICTURE)
    // The signal is aborted before the run begins. Such a result carries no retry mode, unlike the
    // failed submissions above.
    const stopped = await run(request, { signal: AbortSignal.abort() })
    expect(stopped).toMatchObject({ errorCode: 'CLIENT_REQUEST_CANCELLED' })
    expect(stopped).not.toHaveProperty('retryMode')
    // The hook stands around the submission and rejects without letting it happen, and its message
    // reaches the user unchanged.
    expect(await run(request, { withRuntimeSubmit: () => Promise.reject(new Error('节点已变化。')) })).toMatchObject({
      error: '节点已变化。',
    })
    // Without an id there is no task to look for, and the recovery must report that instead of
    // starting a new paid run.
    expect(await run(recoveryOf(request, undefined))).toMatchObject({
      errorCode: 'MEDIA_RESULT_RECOVERY_IDENTITY_UNKNOWN',
    })
    // Checked after all three attempts, so none of them may have sent a run.
    expect(service.requests(RUN)).toEqual([])
  })
})
