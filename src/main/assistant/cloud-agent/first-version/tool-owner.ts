/*
 * Takes a tool call from raw request to answer. `execute` cleans the request, proves its grant and
 * that its run is still active, and then hands it to a main tool or, as an intent, to the page
 * bridge. Whatever is thrown on the way ends in `refusalOf`, which answers if the call was surely
 * not done and throws otherwise. `canResumeExecuting` is the question to ask before a call that
 * was cut off is executed again; it compares the request with the run's records and its event
 * stream.
 */
import type { ProviderStreamIdentity } from '#shared/assistant/provider/stream-binding.ts'
import type { SafeCanvasSummary } from '#shared/assistant/formats/safe-canvas-summary.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { isPlainObject } from '#shared/kit/records.ts'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { asRecord, isOneOf, withoutAbsent } from '#shared/kit/values.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import type { EventSnapshot } from '../../store/provider-events.ts'
import type { CoreRunStore } from '../../store/types.ts'
import { getAssistantToolCapabilityV1 } from '../catalogue/catalogues.ts'
import {
  createAssistantProviderCanvasExecutionIntentV1,
  type ProviderCanvasExecutionIntent,
} from '../plans/canvas-tool-intent.ts'
import {
  cleanAssistantProviderCanvasToolReportV1,
  createAssistantProviderCanvasSafeResultTextV1,
  type ProviderCanvasToolReport,
  RENDERER_REPORT_PROTOCOL,
} from '../plans/canvas-tool-report.ts'
import { canonicalAssistantProviderCanvasReportSummaryV1 } from '../plans/report-summary.ts'
import { toolNameDigest } from '../records/tool-families.ts'
import { readRunState } from '../runtime/ports.ts'
import { isOpen } from '../schema/run-records.ts'
import type { ToolOwnerResult } from '../schema/tool-owner.ts'
import type { ProviderProcessRunState } from '../types.ts'
import { type ProviderCanvasOwnerResponse, WAIT_ABORTED } from './bridge-types.ts'
import { isFrozenGrant, readBoundSafeCanvasSummary, RECOVERY_REQUIRED, uncertain } from './frozen-grant.ts'
import { createMainTools, type MainToolsStore } from './main-tools.ts'
import type { ExecuteHooks, ToolRendererBridge } from './page-bridge.ts'
import {
  answerOf,
  cleanProviderToolRequestCandidate,
  cleanText,
  failIntake,
  OWNER_FAMILY,
  type ToolAnswerV1,
  type ToolRequestV1,
} from './tool-request.ts'

// Carries out the calls of runs of the first catalogue. An answer always means that the outcome is known: anything else is
// an error that says so, and the run then needs its user.

const INVALID_RECEIPT = 'provider-tool-receipt-invalid'
const CONTRACT_INVALID = 'ASSISTANT_PROVIDER_CANVAS_TOOL_CONTRACT_INVALID'
/** The thread was closed, named by its user, or has gone on without the call. */
const THREAD_REFUSALS = ['CURSOR_CONFLICT', 'BINDING_INVALID', 'LIFECYCLE_CONFLICT', 'RECORD_INVALID', 'SCOPE_INVALID']
  .concat('TITLE_CONFLICT')
  .map((reason) => `THREAD_STORE_${reason}`)
const FORMAT_REFUSALS = [
  'ASSISTANT_PROVIDER_TOOL_CONTRACT_INVALID',
  CONTRACT_INVALID,
  'ASSISTANT_RUNTIME_SCOPE_INVALID',
] as const

const TEXTS = {
  notGranted: '本地 Harness 拒绝了这个工具请求：当前运行没有批准该工具或权限。',
  unreadable: '本地能力所有者无法核验本轮运行身份。',
  inactive: '本地 Harness 拒绝了这个工具请求：当前运行身份已经失效。',
  unknown: '本地 Harness 拒绝了这个工具请求：当前运行没有批准该工具。',
  noPage: '本地 Canvas 工具所有者当前不可用。',
  badCanvasCall: '本地 Harness 拒绝了参数无效或目标范围已经变化的画布工具请求。',
  late: '本地 Harness 拒绝了迟到、重复或已经失效的线程能力请求。',
  malformed: '本地 Harness 拒绝了格式或身份无效的工具请求。',
} as const

export interface ToolOwnerStoreV1 extends MainToolsStore {
  readonly runStore: Pick<CoreRunStore, 'getRun'>
  readonly providerEvents: { readonly read: (identity: ProviderStreamIdentity) => Promise<EventSnapshot> }
}

export interface ToolOwnerOptionsV1 {
  readonly runtimeStore: ToolOwnerStoreV1
  /** Without it no tool changes the canvas. */
  readonly rendererCanvasToolBridge?: Pick<ToolRendererBridge, 'execute'>
  /**
   * Milliseconds or any other non-negative whole number; `now` checks each reading.
   */
  readonly clock?: () => number
}

/** An answer for what was surely not done; any other failure passes on as uncertain. */
function refusalOf(error: unknown, receiptId: string): ToolAnswerV1 {
  const code = errorCode(error) ?? ''
  const isMarked = asRecord(error).toolExecutionRecoveryRequired === true
  // The recovery checks must stay above the family check:
  // `ASSISTANT_PROVIDER_TOOL_OWNER_RECOVERY_REQUIRED` begins with `OWNER_FAMILY` as well, and
  // would otherwise be answered as a malformed call although nobody knows its outcome.
  if (isMarked || [WAIT_ABORTED, RECOVERY_REQUIRED].includes(code)) throw error
  if (code.endsWith('_RECOVERY_REQUIRED')) throw uncertain(error)
  if (THREAD_REFUSALS.includes(code)) return answerOf('rejected', receiptId, TEXTS.late)
  if (code.startsWith(OWNER_FAMILY) || isOneOf(code, FORMAT_REFUSALS)) {
    return answerOf('rejected', receiptId, TEXTS.malformed)
  }
  // An error without a code has become the empty text, matches none of the lists and ends here
  // too.
  throw uncertain(error)
}

/**
 * A missing run is inactive, as its kind is undefined. Scopes are compared by digest, so two
 * separate objects with the same content agree.
 */
const isActive = (run: AssistantRun | null, { scope }: ToolRequestV1): boolean =>
  run?.kind === 'model-task' && !run.terminal && !run.stopIntent && scopeDigest(run.scope) === scopeDigest(scope)

/** Its work has begun, and nobody else has taken the call over. */
function isBegun({ tools }: ProviderProcessRunState, { name, toolCallId }: ToolRequestV1): boolean {
  // A call that the run does not know leaves `tool` undefined and counts as not begun. The record
  // holds only a digest of the name, so the name asked for is digested before comparing.
  const tool = tools.find((each) => each.toolCallId === toolCallId)
  const isUnowned = tool?.executionState === 'executing' && tool.owner.state === 'none'
  return isUnowned && tool.nameDigest === toolNameDigest(name)
}

/** The stream holds the call once, with these very arguments. */
function isAccepted({ events }: EventSnapshot, { tools }: ProviderProcessRunState, request: ToolRequestV1): boolean {
  const { input, name, toolCallId } = request
  // Collects the events of one phase for this call and puts the sequence of the event beside its
  // payload. Payloads are unknown data, hence `asRecord` before any field is read.
  const ofPhase = (phase: 'call_start' | 'call_ready') =>
    events.flatMap(({ event: { payload, sequence, type } }) => {
      const given = asRecord(payload)
      return type === 'tool' && given.phase === phase && given.toolCallId === toolCallId ? [{ ...given, sequence }] : []
    }) as readonly { readonly name?: unknown; readonly arguments?: unknown; readonly sequence: number }[]
  // The first event of each phase is taken out and the rest is counted. One start with two readies
  // leaves a rest of 1, so the call is not accepted; neither is one that lacks a phase.
  const [[start, ...starts], [ready, ...readies]] = [ofPhase('call_start'), ofPhase('call_ready')]
  if (!start || !ready || starts.length + readies.length > 0) return false
  // The start has to be the very event that the run recorded for the call, and the ready must
  // follow it. Arguments are compared as text, so even a different space between two JSON fields
  // is a mismatch.
  return (
    start.sequence === tools.find((tool) => tool.toolCallId === toolCallId)?.requestSequence &&
    ready.sequence > start.sequence &&
    start.name === name &&
    ready.name === name &&
    ready.arguments === input.argumentsText
  )
}

/** From the stored result, when no page has just reported it. */
function rebuildReport(
  result: ToolOwnerResult,
  intent: ProviderCanvasExecutionIntent,
  safeCanvasSummary: SafeCanvasSummary,
): ProviderCanvasToolReport {
  const { continuationContext, mutationCount, readbackDigest, reasonCode: code, receiptId, status, summary } = result
  // Such a result proves nothing that could be told, so it becomes an error before any report is
  // built.
  if (status === 'recovery-required') throw uncertain()
  const { executionKey, intentDigest, toolName: tool, undoTransactionId } = intent
  const { transactionId: canvasTransactionId, undoRecovery } = result
  const proofs = { receiptId, canvasTransactionId, undoTransactionId, undoRecovery, continuationContext }
  // Which fields a report carries depends on its status: only `verified` has receipts and undo
  // facts, and the three unsuccessful ones have a code. Fields that the result lacks are dropped
  // by `withoutAbsent` further down.
  const facts = {
    verified: { readbackDigest, ...proofs },
    'already-arranged': { readbackDigest },
    failed: { code },
    rejected: { code },
    cancelled: { code },
  }[status]
  const head = { protocol: RENDERER_REPORT_PROTOCOL, tool, status, executionKey, intentDigest }
  const report = withoutAbsent({ ...head, mutationCount: mutationCount!, ...facts })
  const outcome = { status, mutationCount: mutationCount!, summary, ...(code !== undefined && { code }) }
  // The summary is put into its canonical form from the outcome, the intent and the canvas
  // summary, and then replaces the stored one in the report, which is checked against the intent
  // as a whole.
  const told = canonicalAssistantProviderCanvasReportSummaryV1(outcome, intent, safeCanvasSummary)
  return cleanAssistantProviderCanvasToolReportV1({ ...report, summary: told }, { intent })
}

/**
 * Checks its options and stores at once, so that a wrong setup fails on creation and not in the
 * middle of a call. A missing bridge is allowed, a bridge without `execute` is not.
 */
export function createAssistantProviderToolOwnerV1(options: ToolOwnerOptionsV1) {
  const {
    clock = Date.now,
    rendererCanvasToolBridge: bridge,
    runtimeStore,
  } = isPlainObject(options) ? (options as ToolOwnerOptionsV1) : failIntake('INVALID', 'options are invalid')
  // The empty fallback lets a missing store reach the check below and fail with a coded error,
  // instead of a TypeError from taking it apart.
  const { providerEvents, providerProcessRuns: records, runStore } = runtimeStore ?? {}
  if (typeof runStore?.getRun !== 'function' || (bridge && typeof bridge.execute !== 'function')) {
    failIntake('INVALID', 'stores or operations are missing')
  }

  // Refuses NaN, fractions such as 1.5 and negative times, so no tool gets such a time from here.
  function now(): number {
    const time = clock()
    return Number.isSafeInteger(time) && time >= 0 ? time : failIntake('INVALID', 'clock is invalid')
  }
  const mainTools = createMainTools(runtimeStore, now)
  // Only own members count. A name such as `constructor` would otherwise be found on the prototype
  // and be taken for a tool.
  const mainToolOf = ({ name }: ToolRequestV1) => (Object.hasOwn(mainTools, name) ? mainTools[name] : undefined)

  // Compares the key that the request brought with the one computed from its ids, and only if they
  // agree reads the records for the frozen grant.
  async function isGranted(request: ToolRequestV1): Promise<boolean> {
    return request.executionKey === request.expectedExecutionKey && (await isFrozenGrant(records, request))
  }

  // Builds the intent from the arguments and the canvas summary bound to the run, lets the page
  // carry it out, and makes the text for the model from the page's report. Everything before
  // `bridge.execute` can be refused with an answer; after it only a reported result gives one.
  async function changeCanvas(request: ToolRequestV1, hooks: ExecuteHooks): Promise<ToolAnswerV1> {
    const { input, name: toolName, providerRunId, receiptId, requestId, scope, toolCallId } = request
    if (!bridge) return answerOf('rejected', receiptId, TEXTS.noPage)
    const call = { scope, requestId, providerRunId, toolCallId }
    // The intake leaves this optional field unchecked. If it is absent, `cleanText` throws and the
    // call is answered as malformed.
    const modelCallRef = cleanText(input.modelCallRef, 'model call reference')
    const safeCanvasSummary = await readBoundSafeCanvasSummary(records, request)
    let intent: ProviderCanvasExecutionIntent
    try {
      intent = createAssistantProviderCanvasExecutionIntentV1({
        ...call,
        modelCallRef,
        toolName,
        argumentsText: input.argumentsText as string,
        safeCanvasSummary,
        assistantModeId: input.assistantModeId as string,
      })
    } catch (error) {
      // Caught here for the sake of its text: `refusalOf` would also answer this code as rejected,
      // but with the words for a malformed request. Any other error is left to `refusalOf`.
      if (errorCode(error) !== CONTRACT_INVALID) throw error
      return answerOf('rejected', receiptId, TEXTS.badCanvasCall)
    }
    const toolGrantDigest = input.toolGrantDigest as string
    const answer: ProviderCanvasOwnerResponse = await bridge.execute({ ...call, toolGrantDigest, intent }, hooks)
    const { rendererReport, result } = answer
    // The page may have changed the canvas without saying so, therefore this is no refusal but an
    // error that asks for recovery.
    if (answer.status !== 'reported' || !result) throw uncertain()
    // A result read back from the records comes without the page's report, which is then rebuilt
    // so that the model gets its text by the same path.
    const report = rendererReport ?? rebuildReport(result, intent, safeCanvasSummary)
    const resultText = createAssistantProviderCanvasSafeResultTextV1(report, { intent, safeCanvasSummary })
    const { status } = report
    // Both `verified` and `already-arranged` are told as succeeded; the three unsuccessful
    // statuses keep their own name.
    const told = isOneOf(status, ['failed', 'rejected', 'cancelled']) ? status : 'succeeded'
    return answerOf(told, report.receiptId ?? receiptId, resultText)
  }

  // Goes from grant to run to tool, and each step that fails answers before the next begins. A
  // main tool takes precedence over the page, and a name that belongs to neither is answered as
  // unknown.
  async function carryOut(request: ToolRequestV1, hooks: ExecuteHooks): Promise<ToolAnswerV1> {
    const { receiptId, scope } = request
    if (!(await isGranted(request))) return answerOf('rejected', receiptId, TEXTS.notGranted)
    let run: AssistantRun | null
    try {
      // No tool has started yet, so a store that cannot be read gives a known outcome, `failed`,
      // and not an uncertain one.
      run = await runStore.getRun({ scope })
    } catch {
      return answerOf('failed', receiptId, TEXTS.unreadable)
    }
    if (!isActive(run, request)) return answerOf('rejected', receiptId, TEXTS.inactive)
    const mainTool = mainToolOf(request)
    if (mainTool) return mainTool.execute(request)
    return getAssistantToolCapabilityV1(request.name)?.owner === 'renderer-canvas'
      ? changeCanvas(request, hooks)
      : answerOf('rejected', receiptId, TEXTS.unknown)
  }

  // Throws or returns false when in doubt, and `canResumeExecuting` turns both into false. The
  // order goes from checks of the request itself to reads of the stores.
  async function canResume(candidate: unknown): Promise<boolean> {
    const request = cleanProviderToolRequestCandidate(candidate)
    const { input, providerRunId, requestId, scope } = request
    const mainTool = mainToolOf(request)
    // A canvas call has no main tool and so is never simply carried out again: the page may
    // already have made its change.
    if (!mainTool || !(await isGranted(request))) return false
    cleanText(input.modelCallRef, 'model call reference')
    // The return value is not used, so a tool can object here only by throwing.
    mainTool.check(request)
    if (!isActive(await runStore.getRun({ scope }), request)) return false
    const stream = await providerEvents.read({ scope, requestId, providerRunId })
    const state = await readRunState(records, { scope, requestId })
    // The stream has to be readable and still going, and the run's record open; an ended run has
    // no use for the answer.
    if (stream.status !== 'ok' || stream.terminal || !state || !isOpen(state)) return false
    // The same request id may have been served by another model call or provider run, and its
    // records would then say nothing about this call.
    const isOwn = state.identity.modelCallRef === input.modelCallRef && state.providerRunId === providerRunId
    return isOwn && isBegun(state, request) && isAccepted(stream, state, request)
  }

  return Object.freeze({
    async execute(candidate: unknown, hooks: ExecuteHooks = {}): Promise<ToolAnswerV1> {
      // Stands in the answer for a request that could not be cleaned, from which no receipt id can
      // be computed.
      let receiptId = INVALID_RECEIPT
      try {
        const request = cleanProviderToolRequestCandidate(candidate)
        receiptId = request.receiptId
        // The `await` is needed: without it a rejected promise would leave the function past the
        // `catch`, and no refusal would become an answer.
        return await carryOut(request, hooks)
      } catch (error) {
        return refusalOf(error, receiptId)
      }
    },
    /** Of a call that was cut off: whether it may simply be carried out again. */
    canResumeExecuting: (candidate: unknown): Promise<boolean> => canResume(candidate).catch(() => false),
  })
}

export type ToolOwnerV1 = ReturnType<typeof createAssistantProviderToolOwnerV1>
