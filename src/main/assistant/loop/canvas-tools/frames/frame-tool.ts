/*
 * Offers the model a tool that takes pictures out of a referenced video and keeps an uncertain
 * extraction from being started again. Preparing builds a plan whose digest names the execution;
 * executing and recovering both pass through run, which checks that plan against the call and then
 * lets carryOut follow the domain's record of the operation. The record's state decides what
 * happens next: start, carry on, pause, install or only report. Failures become rejected or
 * uncertain outcomes, and reconcile later takes up the uncertain ones in recovery mode.
 */
import type { LocalFrameOperation } from '#shared/bridge/video-frames.ts'
import type { DerivedFrameResult } from '#shared/canvas/derived/frame-result.ts'
import { canonicalJson, type JsonObject } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asText } from '#shared/kit/values.ts'
import {
  clean,
  completed,
  type FramePlan,
  FRAMES_TOOL,
  isRetained,
  parameters,
  receipt,
  valid,
} from '#main/assistant/records/canvas-plans/frame-plan.ts'
import type { JournalMethods } from '#main/assistant/records/harness/run-methods.ts'
import { replayHarnessJournal } from '#main/assistant/records/journal/replay.ts'
import { validRecoveryId } from '#main/assistant/records/presentation/recovered-focus.ts'
import type { ExecutionReference } from '#main/assistant/records/runs/types.ts'
import type { HarnessToolInput, HarnessToolOutcome } from '#main/assistant/records/tools/types.ts'
import type { CoreRunStore } from '#main/assistant/store/types.ts'
import type { RecoveryRecord } from '../../generation/types.ts'
import type { HarnessToolSource } from '../../kernel/tool-source.ts'
import type { ReferenceResolvers } from '../reading/types.ts'
import type { CanvasTool } from '../types.ts'
import type { HarnessFrameDomain } from './frame-domain.ts'

const DESCRIPTION =
  '从本任务已引用的MP4视频提取首帧、尾部画面或两者；保留原视频，把真实图片连到右侧下游并正式保存。本地操作不调用生成模型、不收费。只用已返回的节点引用。'
const REJECTED = Object.freeze({
  status: 'rejected',
  effects: 'none',
  content: '视频抽帧未开始或已停止，画布没有新增图片。',
} as const)
const UNCERTAIN = Object.freeze({
  status: 'uncertain',
  effects: 'unknown',
  content: '抽帧结果尚未完成保存核对，已保留原记录，不会重新抽取。',
} as const)

export interface FrameToolOptions {
  readonly scope: RunScope
  readonly runStore: Pick<CoreRunStore, 'getRun'> & Pick<JournalMethods, 'readHarnessJournal'>
  readonly sourceReader: HarnessToolSource
  readonly resolveNode: ReferenceResolvers['resolveNode']
  readonly domain: HarnessFrameDomain
  /** Records what was proven. */
  readonly addReference: (reference: ExecutionReference) => Promise<unknown>
}

const same = (a: unknown, b: unknown): boolean => canonicalJson(a ?? null) === canonicalJson(b ?? null)
/**
 * Only staged or materialized work can be carried on. A paused operation also needs the user's own
 * request, so an automatic recovery leaves it paused.
 */
const canGoOn = ({ paused, state }: LocalFrameOperation, byUser: boolean) =>
  (state === 'staged' || state === 'materialized') && (!paused || byUser)

/** Takes pictures out of a video, once: whatever happens afterwards is only read back or carried on. */
export function createHarnessFrameTool(options: FrameToolOptions): CanvasTool {
  const { scope, runStore, sourceReader, resolveNode, domain, addReference } = options

  // Ties a plan to the call that carries it: run, tool name, call id, arguments, scope and digest
  // must all match. Otherwise a plan prepared for one call could be carried out under another.
  function planOf({ taskId, call, prepared }: HarnessToolInput): FramePlan {
    const plan = clean(prepared.framePlan)
    const { source, planDigest } = plan
    const isOfCall =
      taskId === scope.runId &&
      call.name === FRAMES_TOOL &&
      call.id === source.toolCallId &&
      same(call.args, source.arguments) &&
      same(source.scope, scope) &&
      prepared.executionRef === `frame-${planDigest}`
    return isOfCall ? plan : refuseBinding()
  }
  function refuseBinding(): never {
    throw codedError('HARNESS_FRAME_TOOL_BINDING')
  }

  // Stores the reference before reporting completion. A reference already held is not added twice,
  // so a repeated recovery of a committed plan can pass through here again. If storing fails, the
  // error reaches run, whose catch hands over to settle.
  async function complete(plan: FramePlan, result: DerivedFrameResult): Promise<HarnessToolOutcome> {
    const reference = receipt(plan, result)
    const { executionTruthRefs = [] } = (await runStore.getRun({ scope })) ?? {}
    if (!executionTruthRefs.some((held) => same(held, reference))) await addReference(reference)
    return completed(plan, result)
  }

  /** What is left of a plan that could not be carried through. */
  async function settle(plan: FramePlan | null, isRecovery: boolean, signal: AbortSignal): Promise<HarnessToolOutcome> {
    // During a recovery the call had already started, so nothing here may claim that it had no
    // effects.
    if (!plan || isRecovery) return UNCERTAIN
    try {
      // A failed pause is ignored because the record read next decides the answer.
      if (signal.aborted) await domain.pause(plan).catch(() => {})
      const record = await domain.read(plan)
      // Rejected promises that the canvas gained no pictures, so it is given only when there is no
      // record or the record is stopped. Any other state stays uncertain, which lets reconcile
      // find the call later.
      return !record || record.state === 'stopped' ? REJECTED : UNCERTAIN
    } catch {
      return UNCERTAIN
    }
  }

  // Drives one plan as far as its record allows. The record is read again after each step that may
  // change it, and every later branch relies on that fresh reading. Thrown errors are left to run,
  // which turns them into an outcome through settle.
  async function carryOut(
    plan: FramePlan,
    signal: AbortSignal,
    isRecovery: boolean,
    byUser: boolean,
  ): Promise<HarnessToolOutcome> {
    const { localTurnId, toolCallId } = plan.source
    const source = await sourceReader[isRecovery ? 'readForRecovery' : 'readStarted']({
      scope,
      localTurnId,
      toolCallId,
    })
    // The stored source must still equal the one the plan was made from, before the domain is
    // asked for anything.
    if (!same(source, plan.source)) return UNCERTAIN
    let record = await domain.read(plan)
    // Finished states are answered before the run is looked at, so a committed extraction can
    // still be reported after the run has ended or the signal was aborted.
    if (record?.state === 'committed') return complete(plan, record.result!)
    if (record?.state === 'stopped') return REJECTED
    const run = await runStore.getRun({ scope })
    // A run that is missing, stopping or terminal blocks further work unless the user asked for
    // it. An aborted signal blocks it in both cases.
    if (signal.aborted || (!byUser && (!run || run.stopIntent || run.terminal))) return UNCERTAIN

    // Only a first execution may start an extraction. A recovery that finds no record falls
    // through to the uncertain outcome below.
    if (!record && !isRecovery) {
      // Showing the source is a side matter: it is not awaited, and its failure must not disturb
      // the extraction.
      void domain.presentSource(plan).catch(() => {})
      await domain.execute(plan, signal)
      record = await domain.read(plan)
    }
    if (record && canGoOn(record, byUser)) {
      await domain.recover(plan, signal, byUser)
      record = await domain.read(plan)
    }
    // An abort during the steps above is written down as a pause, so the record rather than the
    // signal tells the next recovery where things stand.
    if (signal.aborted) {
      await domain.pause(plan)
      record = await domain.read(plan)
    }
    if (record?.state === 'stopped') return REJECTED
    if (!record || record.paused) return UNCERTAIN
    const result = await domain.installAndVerify(plan, record, signal, !isRecovery)
    return result ? complete(plan, result) : UNCERTAIN
  }

  async function run(input: HarnessToolInput, isRecovery: boolean, recovery?: RecoveryRecord) {
    const plan = orNull(() => planOf(input))
    const { recoveryId } = recovery ?? {}
    const byUser = validRecoveryId(recoveryId)
    const { signal } = input
    // Without a valid plan there is no record to ask for, so settle answers uncertain in either
    // mode.
    if (!plan) return settle(null, isRecovery, signal)
    // Taken before carryOut, since presentRecovered needs the revision from before the work. A
    // failure here gives null and does not hold up the recovery.
    const revision = byUser ? await domain.captureRecoveryPresentation(plan, signal).catch(() => null) : null
    const outcome = await carryOut(plan, signal, isRecovery, byUser).catch(() => settle(plan, isRecovery, signal))
    // Only a completed recovery asked for by the user is presented. A failed presentation leaves
    // the outcome as it is.
    if (byUser && outcome.status === 'completed') {
      const { result } = JSON.parse(outcome.receiptJson as string) as { readonly result: DerivedFrameResult }
      await domain.presentRecovered(plan, result, revision, recoveryId, signal).catch(() => {})
    }
    return outcome
  }

  return Object.freeze<CanvasTool>({
    name: FRAMES_TOOL,
    description: DESCRIPTION,
    parameters: parameters as unknown as JsonObject,
    risk: 'reversible',
    validateArguments: valid,

    async prepare({ taskId, call, state, signal }) {
      if (taskId !== scope.runId || call.name !== FRAMES_TOOL || !valid(call.args)) return REJECTED
      // Every failure while preparing, including a journal without turns, becomes a rejection.
      // Nothing has been executed at this point.
      try {
        const localTurnId = state.turns.at(-1)!.id
        const source = await sourceReader.read({ scope, localTurnId, toolCallId: call.id })
        const { nodeId } = await resolveNode(state, asText(call.args.nodeRef))
        const framePlan = await domain.prepare(source, nodeId, signal)
        const executionRef = `frame-${framePlan.planDigest}`
        return { status: 'ready', executionRef, framePlan: framePlan as unknown as JsonObject }
      } catch {
        return REJECTED
      }
    },
    execute: (input) => run(input, false),
    recover: (input) => run(input, true),

    // Walks the calls in journal order, one after the other, and recovers those that were started
    // and ended uncertain. An abort ends the walk, and the outcomes gathered so far are still
    // returned.
    async reconcile(signal, recovery) {
      const { state: journal } = await runStore.readHarnessJournal({ scope })
      const { turns, toolCalls } = replayHarnessJournal(journal, scope.runId)
      const outcomes: HarnessToolOutcome[] = []
      for (const call of turns.flatMap(({ response }) => response?.toolCalls ?? [])) {
        const { prepared, result, started } = toolCalls[call.id] ?? {}
        if (signal.aborted) break
        if (call.name !== FRAMES_TOOL || !started || result?.status !== 'uncertain') continue
        const input = { taskId: scope.runId, call, prepared: prepared as HarnessToolInput['prepared'], signal }
        outcomes.push(await run(input, true, recovery))
      }
      return outcomes
    },

    verifyResult: (prepared, result, references) => isRetained(prepared?.framePlan, result, references),
  })
}
