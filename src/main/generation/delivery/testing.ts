/*
 * Builds a project on disk and runs the real storage and delivery registrations over it, with the
 * provider, the timers and the page replaced by controllable ones. A test creates the project,
 * launches an application, opens the canvas and then runs, commits or releases through the
 * bridge's channels. Launches share the folder and the guard, while the bridge, timers, service
 * counters and grant belong to one launch. State that must survive a restart is therefore read
 * back from disk, through helpers such as `phases`, `artifacts` and `savedNode`.
 */
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { CANVAS_STORAGE_CHANNELS } from '#shared/bridge/canvas-storage.ts'
import { GENERATION_CHANNELS as CHANNELS } from '#shared/bridge/generation.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import type { GeneratedAsset, NodeExecutionResult } from '#shared/generation/requests/answers.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { registerCanvasStorage } from '#main/storage/grants/register.ts'
import { startStorage, succeeded } from '#main/storage/grants/testing.ts'
import { identityKeyForPath } from '#main/storage/projects/roots/folder-identity.ts'
import { jsonOf, putFile, testCanvas } from '#main/storage/projects/testing.ts'
import { createTestBridge } from '#main/application/shell/testing/test-bridge.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { DeliveryDiagnostics } from './diagnostics.ts'
import { registerGenerationDelivery } from './register.ts'
import { findCanvas, findNode } from './results/saved-canvas.ts'
import type { Executor } from './runs/run-request.ts'
import { readPendingEntries } from './staging/pending-entries.ts'
import { stageGeneratedImage } from './staging/staged-files.ts'

export const FILE = 'a.kelpflow.json'
export const TASK = 'task-1'
export const ATTEMPT = 'attempt-1'

/**
 * Latin-1 writes one byte per character; UTF-8 would turn `\x89` into two and break the PNG
 * signature. A different `mark` gives different bytes and so a different digest.
 */
export const pictureBytes = (mark = '') => Buffer.from(`\x89PNG\r\n\x1a\n....${mark}`, 'latin1')
export const videoBytes = (mark = '') => Buffer.from(`\0\0\0\x18ftypisom${mark}`, 'latin1')

/**
 * Pictures carry no policy, so they take the promotion branch with a fixed folder and extension;
 * other kinds take the one that goes by media type.
 */
const policyOf = (kind: MediaKind) => (kind === 'image' ? undefined : 'media-result-v1')

export function stagedAsset(root: string, type: MediaKind, mark: string): GeneratedAsset {
  const [bytes, mimeType] = type === 'image' ? [pictureBytes(mark), 'image/png'] : [videoBytes(mark), `${type}/mp4`]
  // No extension is passed, so even a video is staged under a name ending in `.png`; its
  // `mimeType` is what tells the kind.
  const { stagingPath: path, ...staged } = stageGeneratedImage({ projectFolderPath: root }, bytes)
  return { id: mark, type, title: mark, path, mimeType, parentTaskId: TASK, generationAttemptId: ATTEMPT, ...staged }
}

/** A canvas whose one node waits for the attempt. */
export function waitingCanvas(kind: MediaKind, data: object = {}, canvas: object = {}): WorkflowPayload {
  const reservation = { runExecutionKey: ATTEMPT, runInputSignature: 'input', runResultPolicy: policyOf(kind) }
  // `data` is spread last so that a caller can override the reservation, as `finishedCanvas` does
  // by setting `runExecutionKey` to undefined.
  const node = { id: 'node', type: NODE_TYPES[kind], data: { kind, runStatus: 'running', ...reservation, ...data } }
  return testCanvas('a', { v2Canvas: { nodes: [node], edges: [], groups: [], ...canvas } })
}

/** The canvas as a page saves it once it has installed the result. */
export function finishedCanvas(kind: MediaKind, result: NodeExecutionResult, measured: object = {}): WorkflowPayload {
  const { assets: given = [], completedAt } = succeeded(result)
  // `measured` is merged into each asset, for fields that a page would add itself. The same list
  // then goes into the node, its version and the canvas's artifact run, so the three agree.
  const assets = given.map((asset) => ({ ...asset, ...measured }))
  const data = {
    runExecutionKey: undefined,
    generationResultPolicy: policyOf(kind),
    generatedAsset: assets[0],
    generatedAssets: assets,
    artifactVersions: [{ id: 'version', createdAt: completedAt, assets }],
  }
  return waitingCanvas(kind, data, {
    artifactRuns: [{ completedAt, artifacts: [{ sourcePrimaryNodeId: 'node', assets }] }],
  })
}

interface WaitingProjectOptions {
  /** Asked at each launch. */
  readonly diagnosticsOf?: (storage: CanvasStorageRuntime) => DeliveryDiagnostics
}

/** A project whose canvas "a" waits for a result. Each `launch` is a fresh main process over the same folder. */
export function projectWaitingFor(kind: MediaKind, { diagnosticsOf = () => ({}) }: WaitingProjectOptions = {}) {
  const { root: firstRoot, guard, base } = startStorage()
  putFile(join(firstRoot, FILE), waitingCanvas(kind))

  // Passing another `root` runs the application over a different folder, which is added to the
  // shared guard first. Call it inside a running test, because the disposal hook below needs one.
  function launch(root = firstRoot) {
    guard.addVerifiedProjectRoot(identityKeyForPath(root))
    const bridge = createTestBridge()
    const { page } = bridge
    const storage = registerCanvasStorage({ ...bridge, ...guard })
    // Maps each callback to its delay. Nothing fires by itself: a test calls the key, and the
    // entry stays until it is cleared.
    const timers = new Map<() => void, number>()
    // Tests may replace these functions after launch. The executor looks them up on this object at
    // each call, so the replacement takes effect at once.
    const service = {
      paidRequests: 0,
      beforePost: (): unknown => undefined,
      // Each call stages two new files. Asking again gives the same bytes and digests under new
      // staging names.
      answer: (): NodeExecutionResult | Promise<NodeExecutionResult> => {
        const assets = ['one', 'two'].map((mark) => stagedAsset(root, kind, mark))
        return { ok: true, output: '', model: 'Model 1..5', taskId: TASK, assets }
      },
    }
    const runDesktopNodeExecution: Executor = async (request, { withRuntimeSubmit }) => {
      await service.beforePost()
      // Only a run that is not `recoverOnly` goes through the submit wrapper and raises the
      // counter, so a test can show that a resume paid for nothing. A throw from `beforePost` also
      // leaves the count as it was.
      if (!request.recoverOnly) await withRuntimeSubmit!(async () => (service.paidRequests += 1))
      return service.answer()
    }
    // A writable copy, handed over by reference below, so a test can change a diagnostic on the
    // running application.
    const diagnostics: { -readonly [Name in keyof DeliveryDiagnostics]: DeliveryDiagnostics[Name] } = {
      ...diagnosticsOf(storage),
    }
    const delivery = registerGenerationDelivery({
      ...bridge,
      storage,
      guard,
      diagnostics,
      assertTrustedFeedbackFrame: () => undefined,
      pageById: () => page.event().sender,
      runDesktopNodeExecution,
      quoteDesktopNodeExecution: async () => ({ ok: false, error: '' }),
      previewDesktopNodePrice: async () => ({ ok: false, error: '' }),
      timers: {
        // The callback doubles as the timer handle, which is why clearing can delete by it.
        setTimer: (fire, delayMs) => (timers.set(fire, delayMs), fire),
        clearTimer: (fire) => timers.delete(fire as () => void),
      },
    })
    onTestFinished(delivery.dispose)
    // Set by `open` and read at the time of each request, so `open` has to finish before `run` or
    // `retained` is called.
    let rootGrantId = ''

    // Three steps in a fixed order: preparing gives the activation id, activating gives the switch
    // id, and committing gives the grant.
    async function open(id = 'a'): Promise<void> {
      const activation = storage.prepareProjectActivation(page.event(), root, `${id}.kelpflow.json`)
      const activationId = activation.storageActivationId
      const { switchId } = succeeded(await page.request(CANVAS_STORAGE_CHANNELS.activate, { activationId }))
      rootGrantId = succeeded(await page.request(CANVAS_STORAGE_CHANNELS.commit, { switchId })).grantId
    }

    // `identity` is merged into the execution identity, while `fields` replaces whole top-level
    // keys. The binding keeps canvas `a` as its scope even after another id was opened, unless
    // `fields` supplies its own binding.
    const run = (fields: object = {}, identity: object = {}) =>
      page.request(CHANNELS.runNodeExecution, {
        rootGrantId,
        node: { id: 'node', nodeView: 'content', kind },
        executionIdentity: { executionRequestId: 'request', generationAttemptId: ATTEMPT, ...identity },
        generationCommitBinding: {
          inputSignature: 'input',
          nodeId: 'node',
          nodeType: kind,
          resultPolicy: policyOf(kind),
          workflowScopeKey: `${root}::a`,
        },
        ...fields,
      })

    // The file is written before storage is told to refresh, so the refresh finds the new canvas.
    function save(payload: WorkflowPayload): void {
      putFile(join(root, FILE), payload)
      storage.refreshAfterSave(page.event(), root)
    }

    const tokenOf = (result: NodeExecutionResult) => succeeded(result).generationCommitToken
    // Adds an `s` to the kind: `image` gives `images` and `video` gives `videos`.
    const artifactsPath = join(root, '.tessary', 'artifacts', `${kind}s`)
    return {
      root,
      bridge,
      page,
      storage,
      service,
      diagnostics,
      timers,
      open,
      run,
      save,
      // Resumes with the task id that the default answer reports, and without a paid request.
      resume: () => run({ recoverOnly: true }, { expectedTaskId: TASK }),
      commit: (result: NodeExecutionResult) => page.request(CHANNELS.commitGenerationResult, tokenOf(result)),
      release: (result: NodeExecutionResult) => page.request(CHANNELS.releaseGenerationResult, tokenOf(result)),
      reconcile: () => delivery.results.reconcileGenerationRoot({ kind: 'project', rootPath: root }),
      retained: (fields?: object) =>
        page.request(CHANNELS.listRetainedResources, {
          rootGrantId,
          projectFolderPath: root,
          workflowFileName: FILE,
          ...fields,
        }),
      phases: () => readPendingEntries({ projectFolderPath: root }).map(({ phase }) => phase),
      // The folder may not exist before the first promotion; that reads as no artifacts.
      artifacts: () => (existsSync(artifactsPath) ? readdirSync(artifactsPath) : []),
      savedNode: () => asRecord(findNode(findCanvas(jsonOf(join(root, FILE))), 'node')?.data),
    }
  }

  // Without a `root` this launches over the first folder again, so calling it twice in a test
  // imitates a restart.
  async function opened(root?: string) {
    const application = launch(root)
    await application.open()
    return application
  }
  return { base, launch, opened }
}

export type TestApplication = ReturnType<ReturnType<typeof projectWaitingFor>['launch']>
