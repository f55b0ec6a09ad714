/*
 * Builds the detail of one run for the page from its stored records. The reader first gathers run,
 * items and events, from one snapshot if the store offers it, then reads the recovery,
 * presentation, open question and undo state that depend on the run. These go into the projection;
 * a run with a main presentation also gets its answer text reworked and further members added.
 * Results are frozen, and a missing run or a failed read ends in the same READ_FAILED value.
 */
import type { RecoverySummary, RunDetail, RunProjection } from '#shared/bridge/assistant-projection.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import { deepFreeze, type JsonObject } from '#shared/kit/canonical-json.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { readMainPresentation } from '../../loop/presentation/main-presentation.ts'
import { createHarnessPresentationReader, type PresentationStore } from '../../loop/presentation/presentation-reader.ts'
import type { PresentationFacts, PresentationMethods } from '../../records/harness/presentation-methods.ts'
import { presentMainAnswer } from '../../records/presentation/answer-presentation.ts'
import { readExecutionRecoveryProjection } from '../../records/presentation/execution-recovery.ts'
import { format as formatReply } from '../../records/presentation/public-reply.ts'
import type { MainPresentation } from '../../records/presentation/types.ts'
import type { AssistantRun, RunItem } from '../../records/runs/types.ts'
import { readAllAssistantRuntimeEventsV1 } from '../../store/page-cursors.ts'
import type { RuntimeStore } from '../../store/types.ts'
import { findRunItem } from '../../tasks/final-answer.ts'
import { safeAssistantRunProjectionV1 } from './run-projection.ts'

/**
 * States that wait for the user, so a run may rest in them with no runtime at work and not count
 * as interrupted.
 */
const WAITING = ['waiting-clarification', 'waiting-confirmation'] as const
/**
 * Kinds of run that never count as interrupted, whatever their status.
 */
const PAGE_RUNS = ['deterministic-action', 'run-control'] as const

/**
 * The snapshot method is optional; readFacts falls back to the separate reads when it is absent.
 */
export type DetailStore = Pick<
  RuntimeStore['runStore'],
  'getRun' | 'readItems' | 'readEvents' | 'readHarnessJournal' | 'readHarnessGoalContinuationSupport'
> &
  PresentationStore &
  Partial<Pick<PresentationMethods, 'readHarnessPresentationSnapshot'>>

export interface DetailNeeds {
  readonly runStore: DetailStore
  /** A runtime of this process works on the run, or is about to. */
  readonly isDriven: (scope: RunScope) => boolean
  /** Whether the canvas changes of an ended run can be taken back. */
  readonly readUndo?: (run: AssistantRun) => Promise<RunProjection['undo']>
  readonly readGenerationRecovery?: (
    runStore: PresentationStore,
    run: AssistantRun,
  ) => Promise<RecoverySummary | undefined>
}

export interface DetailRequest {
  readonly scope: RunScope
  readonly limit: number
  readonly before?: string
}

export type ReadRunDetail = (request: DetailRequest) => Promise<RunDetail>

const READ_FAILED: RunDetail = Object.freeze({ readFailed: true })

/**
 * Leaves the key out for an empty list, so the page gets no member at all instead of an empty one.
 * The cast is needed because TypeScript widens a computed generic key to a plain string.
 */
const absentWhenEmpty = <Key extends string, Item>(key: Key, list: readonly Item[]) =>
  (list.length > 0 ? { [key]: list } : {}) as { readonly [Each in Key]?: readonly Item[] }

/** What the page sees beside the projection of a run of the agent loop. */
function extensionOf(presentation: MainPresentation, facts: Partial<PresentationFacts>): Partial<RunProjection> {
  const { answer, userThoughts, references, mediaPreparations, publicProgress, attention, generationEditor } =
    presentation
  const reply = formatReply(facts.publicReply, answer)
  // The flags are present only when true. The canvas attention is the one member set without a
  // condition.
  return {
    ...(facts.goalSupport?.canSupplement && { canSupplement: true }),
    ...(facts.goalSupport?.canRefreshGenerationQuote && { canRefreshGenerationQuote: true }),
    ...(generationEditor && { generationEditor }),
    ...(reply && { mainPublicReply: reply }),
    ...(publicProgress && { mainPublicNotes: publicProgress }),
    ...absentWhenEmpty('mainUserThoughts', userThoughts),
    ...absentWhenEmpty('activityReferences', references),
    ...absentWhenEmpty('mainMediaPreparations', mediaPreparations),
    mainCanvasAttention: attention,
  }
}

export function createRunDetailReader(needs: DetailNeeds): ReadRunDetail {
  const { runStore, isDriven, readUndo, readGenerationRecovery } = needs

  /** One load of the journal where the store can give that; otherwise several reads. */
  async function readFacts({ scope, limit, before }: DetailRequest) {
    const page = { scope, limit, ...(before && { before }) }
    const snapshot = await runStore.readHarnessPresentationSnapshot?.(page)
    // A snapshot may bring the run without the journal; its run is then reused and the rest is
    // read below.
    const run = snapshot?.run ?? (await runStore.getRun({ scope }))
    if (!run) return null
    const store = createHarnessPresentationReader(runStore, scope, snapshot)
    if (snapshot && 'journal' in snapshot) return { ...snapshot, run, store }
    const isMain = run.runtimeProtocol === MAIN_HARNESS_PROTOCOL
    // Items come as one page, but events are read in full: segment ids are counted from the first
    // event, and a partial list would shift them. Goal support is asked for only in runs of the
    // main protocol.
    const [items, events, goalSupport] = await Promise.all([
      runStore.readItems(page),
      readAllAssistantRuntimeEventsV1(runStore, scope),
      isMain ? runStore.readHarnessGoalContinuationSupport?.({ scope }) : undefined,
    ])
    return { run, store, items, events, ...(goalSupport && { goalSupport }) }
  }

  async function findQuestion({
    scope,
    status,
    clarificationRef,
    terminal,
  }: AssistantRun): Promise<RunItem | undefined> {
    // Only a run that is still waiting has an open question. It is looked up by its ref, so it
    // need not lie within the page of items.
    if (terminal || status !== 'waiting-clarification' || !clarificationRef) return undefined
    return findRunItem(runStore, scope, clarificationRef)
  }

  function isInterrupted({ scope, terminal, status, kind }: AssistantRun): boolean {
    // A run in 'waiting-model' that nobody drives is interrupted; one in 'waiting-confirmation' is
    // not, and neither is one with a terminal.
    const isWaiting = isOneOf(status, WAITING) || isOneOf(kind, PAGE_RUNS)
    return !terminal && !isWaiting && !isDriven(scope)
  }

  async function read(request: DetailRequest): Promise<RunDetail> {
    const facts = await readFacts(request)
    if (!facts) return READ_FAILED
    const { run, store, items, events } = facts
    // Awaited ahead of the others because the execution recovery read takes its result.
    const generationRecovery = await readGenerationRecovery?.(store, run)
    // A rejection in any of these reads fails the whole detail, so the page gets no half-filled
    // projection. Undo is read only for an ended run and otherwise becomes 'none'.
    const [presentation, executionRecovery, question, undo] = await Promise.all([
      readMainPresentation(store, run),
      readExecutionRecoveryProjection(store, run, generationRecovery),
      findQuestion(run),
      run.terminal ? readUndo?.(run) : undefined,
    ])
    const projection = safeAssistantRunProjectionV1({
      run,
      items,
      events,
      interrupted: isInterrupted(run),
      undo: undo ?? 'none',
      ...(question && { question }),
      ...(presentation && { activities: presentation.activities }),
      ...(generationRecovery && { generationRecovery }),
      ...(executionRecovery && { executionRecovery }),
    })
    // Without a main presentation the projection goes out as it is, with no protocol or answer
    // titles.
    if (!presentation) return deepFreeze<RunDetail>({ readFailed: false, projection })
    const { answer } = presentation
    // Only answer items are rewritten; the last argument tells the presenter whether the text is
    // still being written.
    const shownItems = projection.items.map((item) =>
      item.source === 'provider-answer'
        ? { ...item, content: presentMainAnswer(item.content, answer, item.state === 'started') }
        : item,
    )
    // The reworked items are spread in last, since the projection still holds the unpresented
    // answer text under the same key.
    return deepFreeze<RunDetail>({
      readFailed: false,
      runtimeProtocol: MAIN_HARNESS_PROTOCOL,
      mainAnswerPresentation: { titles: answer.titles } as JsonObject,
      projection: { ...projection, ...extensionOf(presentation, facts), items: shownItems },
    })
  }

  return async (request) => {
    // This stands before the catch, so a throw here rejects the call instead of giving
    // READ_FAILED.
    const scope = runScope(request.scope)
    // The page keeps what it showed.
    return read({ ...request, scope }).catch(() => READ_FAILED)
  }
}
