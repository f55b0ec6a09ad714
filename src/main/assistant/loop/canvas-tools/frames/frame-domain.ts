/*
 * Connects the extraction of video frames with the canvas that the video stands on. prepare picks
 * the node and fixes the canvas in a plan; execute, pause and recover hand that plan to the frame
 * runtime, which reaches the canvas through an owner looked up for each step. installAndVerify
 * puts finished frames on the canvas, finds them in the saved file and then commits the operation.
 * The plan's target is compared with the present canvas along the way, and a difference ends the
 * step with ROOT_CHANGED.
 */
import type { LocalFrameOperation } from '#shared/bridge/video-frames.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import {
  type DerivedFrameResult,
  frameRecords,
  MAIN_FRAME_DELIVERY_SCHEMA,
  verifyFramesInstalled,
} from '#shared/canvas/derived/frame-result.ts'
import { selectOriginalVideo } from '#shared/canvas/derived/media-source.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import {
  createFrameCanvasOwner,
  type FrameCanvasOwner,
  type FrameOwnerNeeds,
} from '#main/generation/video-frames/canvas-owner.ts'
import { verifyFrameFiles } from '#main/generation/video-frames/frame-files.ts'
import type { LocalFrameRuntime } from '#main/generation/video-frames/frame-runtime.ts'
import { findSnapshot } from '#main/generation/video-frames/frame-store.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import { projectRelocatedPayload } from '#main/storage/projects/roots/relocated-payload.ts'
import { clean, create, type FramePlan, receipt } from '#main/assistant/records/canvas-plans/frame-plan.ts'
import { threadScopeOf } from '#main/assistant/store/thread-of-run.ts'
import type { ActorWork, CanvasBroker, CommandMode } from '../broker.ts'
import type { HarnessQueryDomain } from '../reading/types.ts'
import { createRecoveryPresentation } from '../recovery-presentation.ts'

export interface VideoFrameAccess extends FrameOwnerNeeds {
  readonly storage: FrameOwnerNeeds['storage'] &
    Pick<CanvasStorageRuntime, 'resolveAssistantGenerationExecutionContextV2'>
  readonly runtime: LocalFrameRuntime
}

export interface FrameDomainOptions extends VideoFrameAccess {
  readonly scope: RunScope
  readonly broker: CanvasBroker
  readonly query: HarnessQueryDomain
}

export interface HarnessFrameDomain {
  readonly prepare: (source: ToolSource, nodeId: string, signal: AbortSignal) => Promise<FramePlan>
  /** Null: nothing was ever begun for the plan. */
  readonly read: (plan: FramePlan) => Promise<LocalFrameOperation | null>
  readonly execute: (plan: FramePlan, signal: AbortSignal) => Promise<void>
  /** Also after a stop. */
  readonly pause: (plan: FramePlan) => Promise<void>
  /**
   * With resume true the runtime's resume is called, otherwise its recover.
   */
  readonly recover: (plan: FramePlan, signal: AbortSignal, resume: boolean) => Promise<void>
  /** Null while the saved canvas does not prove the pictures. */
  readonly installAndVerify: (
    plan: FramePlan,
    record: LocalFrameOperation,
    signal: AbortSignal,
    present: boolean,
  ) => Promise<DerivedFrameResult | null>
  readonly presentSource: (plan: FramePlan) => Promise<void>
  /**
   * Gives the revision that presentRecovered takes as its argument.
   */
  readonly captureRecoveryPresentation: (plan: FramePlan, signal: AbortSignal) => Promise<number | null>
  readonly presentRecovered: (
    plan: FramePlan,
    result: DerivedFrameResult,
    revision: number | null,
    recoveryId: string,
    signal: AbortSignal,
  ) => Promise<void>
}

type Reason = 'VIDEO_REQUIRED' | 'ROOT_CHANGED' | 'BINDING_CHANGED' | 'CANVAS_FULL'

function fail(reason: Reason): never {
  throw codedError(`HARNESS_FRAME_${reason}`)
}
const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

/** All that an extraction has to do with the canvas: its page, its folder and its saved file. */
export function createHarnessFrameDomain(options: FrameDomainOptions): HarnessFrameDomain {
  const { scope, broker, query, storage, guard, runtime } = options
  const recovered = createRecoveryPresentation(broker)

  async function ownerOf(source: ToolSource, { event, assertCurrent }: ActorWork): Promise<FrameCanvasOwner> {
    // Must pass before the storage is asked, so that no owner is made for an actor that is no
    // longer current.
    await assertCurrent()
    const { rootGrantId } = storage.resolveAssistantGenerationExecutionContextV2(event, threadScopeOf(source.scope))
    return createFrameCanvasOwner({ storage, guard }, event as PageEvent, rootGrantId as string)
  }

  /** Whoever shows the canvas when a step comes to it. */
  const ownerFor = ({ source, target }: FramePlan, mode: CommandMode, signal?: AbortSignal): FrameCanvasOwner => ({
    target,
    // Makes a new owner for each step, and hands the step over only if that owner's target equals
    // the plan's.
    withRoot: (operationId, step, referenceAssets) =>
      broker.withActor(source, mode, async (work) => {
        // Tested once the actor is there, so a stop during the wait for it still keeps the step
        // from starting.
        if (signal?.aborted) throw codedError('LOCAL_FRAME_STOPPED')
        const owner = await ownerOf(source, work)
        return same(owner.target, target) ? owner.withRoot(operationId, step, referenceAssets) : fail('ROOT_CHANGED')
      }),
  })

  /** The canvas file's folder, which must still be the plan's. */
  async function rootOf({ source, target }: FramePlan) {
    await broker.ensureOriginalFile(source)
    const { rootPath } = broker.environment(scope)
    // Compares the folder with the one seen when rootOf read it, and three facts with the plan.
    // fail never returns, so true is the one normal result. read passes this function on as a
    // guard, which lets a change during the search be noticed too.
    function assertSame(): true {
      const now = broker.environment(scope)
      const facts = ['canvasId', 'workflowFileName', 'storageKind'] as const
      return (now.rootPath === rootPath && facts.every((fact) => now[fact] === target[fact])) || fail('ROOT_CHANGED')
    }
    // Checks the plan's facts at once, before the path is used for anything.
    assertSame()
    // A project folder may be known under other paths; other storage kinds get an empty list.
    const earlierRoots = target.storageKind === 'project' ? guard.projectRootAliases(rootPath) : []
    return { rootPath, earlierRoots, assertSame }
  }

  // False means that the saved draft does not show the frames. A changed folder, or a failed check
  // of the files, is thrown.
  async function saved(plan: FramePlan, result: DerivedFrameResult): Promise<boolean> {
    const { rootPath, earlierRoots } = await rootOf(plan)
    const payload = projectRelocatedPayload(broker.readOriginal(scope), rootPath, earlierRoots)
    if (!verifyFramesInstalled(asRecord(payload.draft).v2Canvas, result)) return false
    // The return value is not used, so a problem with the files must show as a throw.
    verifyFrameFiles(rootPath, result)
    return true
  }

  async function show(
    { source, planDigest, userInteractionRevision }: FramePlan,
    name: 'source' | 'output',
    targetNodeIds: readonly string[],
  ): Promise<void> {
    // A plan without a revision asks for no focus and ends quietly.
    if (userInteractionRevision === null) return
    // The cue id joins the name and the plan's digest, so repeats for one plan carry the same id,
    // while source and output differ. The revision is the one captured at preparation, not the
    // present one.
    await broker.request(source, 'focus', {
      cueId: `frame-${name}-${planDigest}`,
      targetNodeIds,
      userInteractionRevision,
      presentation: 'inspect',
      ...(name === 'output' && { centerTargets: true }),
    })
  }

  // Relies on its caller having checked that the record has a result.
  async function install(plan: FramePlan, { result, startedAt }: LocalFrameOperation, signal: AbortSignal) {
    const { planDigest, source } = plan
    const { sourceDigest } = source
    const delivery = {
      schema: MAIN_FRAME_DELIVERY_SCHEMA,
      planDigest,
      sourceDigest,
      result: result!,
      startedAt,
    } as const
    // The page's answer is not enough by itself: after a yes the saved file is read again, and a
    // no ends it there.
    return (await broker.request(source, 'frames', delivery, signal)).saved && (await saved(plan, result!))
  }

  return Object.freeze<HarnessFrameDomain>({
    async prepare(source, nodeId, signal) {
      const capture = await query.capture(source, { nodeId, signal })
      // A node that the capture does not list gives an empty object here and ends as
      // VIDEO_REQUIRED below.
      const { descriptor } = capture.source.nodes.find(({ privateId }) => privateId === nodeId) ?? {}
      const node = capture.nodeFacts?.node
      // A 'material' node passes as well, and selectOriginalVideo then picks its video. The node
      // facts must be about the same node as the descriptor.
      const isVideo = isOneOf(descriptor?.kind, ['video', 'material']) && node?.id === nodeId
      if (!isVideo) return fail('VIDEO_REQUIRED')
      const type = descriptor!.kind === 'video' ? NODE_TYPES.video : NODE_TYPES.material
      const selection = selectOriginalVideo({ type, data: node!.content })
      await broker.ensureOriginalFile(source, 'prepare')
      // Asked before a plan exists, so a full canvas is refused before any extraction starts.
      if (!broker.hasRoom(scope)) fail('CANVAS_FULL')
      // Fixes the target that later steps are compared with.
      const { target } = await broker.withActor(source, 'prepare', (work) => ownerOf(source, work), { signal })
      const { userInteractionRevision } = capture
      return create({ source, nodeId, selection, target, title: descriptor!.title, userInteractionRevision })
    },

    async read(value) {
      const plan = clean(value)
      const { mode, nodeId, operationId, sourceSelection, target } = plan
      const { rootPath, earlierRoots, assertSame } = await rootOf(plan)
      const request = { projectFolderPath: rootPath }
      const record = findSnapshot({ request, target, earlierRoots, guard: assertSame, operationId })
      // A record under this operation id must also have the plan's node, mode and video selection;
      // otherwise it is refused, so that one plan does not take over the frames of another.
      const isOwn =
        record === null ||
        (record.sourceNodeId === nodeId && record.mode === mode && same(record.sourceSelection, sourceSelection))
      return isOwn ? record : fail('BINDING_CHANGED')
    },

    async execute(plan, signal) {
      const { mode, nodeId, operationId, sourceSelection: expectedSelection } = plan
      await runtime.start(ownerFor(plan, 'execute', signal), { operationId, nodeId, mode, expectedSelection }, signal)
    },
    async pause(plan) {
      // No signal is passed on: with an aborted one withRoot would throw LOCAL_FRAME_STOPPED, and
      // a pause has to work after a stop.
      await runtime.pause(ownerFor(plan, 'recover'), plan.operationId)
    },
    async recover(plan, signal, resume) {
      await runtime[resume ? 'resume' : 'recover'](ownerFor(plan, 'recover', signal), plan.operationId)
    },

    async installAndVerify(plan, record, signal, present) {
      const { result, state } = record
      // A record without a result, or in another state, has nothing to install yet.
      if (!result || !isOneOf(state, ['materialized', 'committed'])) return null
      // Looks at the saved file first, so frames that are already there are not installed again. A
      // stop prevents a new install but not this look.
      if (!(await saved(plan, result)) && (signal.aborted || !(await install(plan, record, signal)))) return null
      // Comes after the saved canvas has shown the frames; the other order could commit an
      // operation whose pictures were never saved.
      const committed = await runtime.commit(ownerFor(plan, 'recover', signal), plan.operationId)
      if (committed.state !== 'committed') return null
      if (present && !signal.aborted) {
        const pictures = frameRecords(result).map(({ nodeId }) => nodeId)
        // Not awaited, because a failed focus does not undo a committed result.
        void show(plan, 'output', pictures).catch(() => {})
      }
      return committed.result
    },

    presentSource: (plan) => show(plan, 'source', [plan.nodeId]),
    captureRecoveryPresentation: ({ source }, signal) => recovered.capture(source, signal),
    presentRecovered(plan, result, revision, recoveryId, signal) {
      const targetNodeIds = frameRecords(result).map(({ nodeId }) => nodeId)
      // The receipt ties what is shown to this plan and result, while the revision comes from the
      // caller and not from the plan.
      const reference = receipt(plan, result)
      return recovered.present(plan.source, { revision, recoveryId, reference, targetNodeIds }, signal)
    },
  })
}
