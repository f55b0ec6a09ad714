/*
 * Turns a snapshot of old conversations into a plan and writes that plan to the stores.
 * `planImport` only computes: it gives threads and runs their new ids and sets aside the runs that
 * cannot be taken over. `importIntoStore` then writes the threads before the runs, because a run
 * is bound to a thread and takes its goal from that thread's messages. The steps of a run look at
 * what the store already holds and add what is absent.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import { codePointLength } from '#shared/kit/values.ts'
import { goalSummaryOf } from '#shared/assistant/runtime/goal-summary.ts'
import type { ItemKind, ItemSource } from '#shared/assistant/runtime/run-terms.ts'
import type { RunScope, ThreadScope } from '#shared/kit/runtime-scopes.ts'
import type { ThreadMessage } from '../../records/threads/types.ts'
import { findRunItem } from '../../tasks/final-answer.ts'
import type { RuntimeStore } from '../../store/types.ts'
import type { LegacyRun, LegacySnapshot, LegacyThread } from './legacy-snapshot.ts'

const MAX_DELTA = 4_000

interface PlannedThread extends LegacyThread {
  readonly threadId: string
}

interface PlannedRun extends LegacyRun {
  readonly runId: string
  readonly thread: PlannedThread
  readonly terminal: NonNullable<LegacyRun['terminal']>
}

export interface ImportPlan {
  readonly snapshot: LegacySnapshot
  readonly threads: readonly PlannedThread[]
  readonly runs: readonly PlannedRun[]
  /** Of runs that never ended or belong to no thread: they are named, and not taken over. */
  readonly quarantinedRunIds: readonly string[]
}

type IdKind = 'thread' | 'run' | 'quarantine' | 'message'

/** The same source gives the same ids, so an import that was interrupted can be repeated. */
const stableIdOf = (sourceDigest: string, kind: IdKind, legacyId: string): string =>
  `${kind}-${digest('assistant-runtime-migration-id-v1', { kind, sourceDigest, legacyId }).slice(0, 32)}`

export function planImport(snapshot: LegacySnapshot): ImportPlan {
  const idOf = (kind: IdKind, legacyId: string) => stableIdOf(snapshot.sourceDigest, kind, legacyId)
  // The source kind is part of what is hashed, so threads of two kinds that share a legacy id get
  // different thread ids.
  const threads = snapshot.threads.map((thread) => ({
    ...thread,
    threadId: idOf('thread', `${thread.sourceKind}:${thread.legacyId}`),
  }))
  // A run names its thread by legacy id alone, without the source kind. If two threads share one,
  // the later thread gets the runs.
  const byLegacyId = new Map(threads.map((thread) => [thread.legacyId, thread]))
  const runs: PlannedRun[] = []
  const quarantinedRunIds: string[] = []
  for (const run of snapshot.runs) {
    const { legacyId, legacyThreadId, terminal } = run
    const thread = byLegacyId.get(legacyThreadId)
    // `terminal` is repeated after the spread because the check narrows the local variable and not
    // the field of `run`.
    if (terminal && thread) runs.push({ ...run, runId: idOf('run', legacyId), thread, terminal })
    else quarantinedRunIds.push(idOf('quarantine', legacyId))
  }
  return { snapshot, threads, runs, quarantinedRunIds }
}

type Stores = Pick<RuntimeStore, 'threadStore' | 'runStore' | 'createAndBindRun' | 'settleRunAndThread'>

function messagesOf({ snapshot }: ImportPlan, thread: PlannedThread, scope: ThreadScope): readonly ThreadMessage[] {
  const { sourceKind, legacyId } = thread
  return thread.messages.flatMap(({ body, role, createdAt, legacyId: messageId }, position) => {
    // The position keeps two messages with the same legacy id apart. It is counted before blank
    // messages are dropped, so dropping one does not shift the ids of those after it.
    const place = `${sourceKind}:${legacyId}:${position}:${messageId}`
    if (body.trim() === '') return []
    return [
      {
        schema: 'assistant-thread-message-v1',
        scope,
        messageId: stableIdOf(snapshot.sourceDigest, 'message', place),
        role,
        body,
        source: 'legacy-import',
        attachmentRefs: [],
        createdAt,
      },
    ]
  })
}

/**
 * Cuts by code points, so a character outside the basic plane is not split in two. A text of 4,001
 * code points gives ceil(4,001 / 4,000) = 2 pieces, of 4,000 and 1.
 */
function piecesOf(text: string): readonly string[] {
  if (codePointLength(text) <= MAX_DELTA) return [text]
  const points = Array.from(text)
  const count = Math.ceil(points.length / MAX_DELTA)
  return Array.from({ length: count }, (_, index) => points.slice(index * MAX_DELTA, (index + 1) * MAX_DELTA).join(''))
}

/** Goes on where an interrupted import stopped. */
async function importText(
  { runStore }: Stores,
  scope: RunScope,
  kind: ItemKind,
  source: ItemSource,
  text: string,
  at: number,
): Promise<void> {
  if (text.trim() === '') return
  const itemId = `legacy-${kind}`
  // Each write names the cursor it expects, and the write before it may have moved the run on, so
  // the cursor is read anew every time.
  const atRun = async () => ({ expected: (await runStore.getRun({ scope }))!.cursor, goalRevision: 1 })
  const start = { schema: 'assistant-realtime-item-start-v1', scope, itemId, kind, source, startedAt: at } as const
  let item =
    (await findRunItem(runStore, scope, itemId)) ?? (await runStore.startItem({ ...(await atRun()), item: start }))
  if (item.state === 'completed') return
  for (const [index, delta] of piecesOf(text).entries()) {
    // With one piece already stored, index 0 is skipped and index 1 goes out as deltaIndex 2. This
    // needs `piecesOf` to cut the text just as it did before the interruption, so a changed
    // MAX_DELTA would break the resumption of a half-written item.
    if (index < item.acceptedDeltaCount) continue
    const piece = { scope, itemId, deltaIndex: index + 1, delta, now: at }
    item = await runStore.appendItemDelta({ ...(await atRun()), ...piece })
  }
  const completion = { finishReason: 'stop', usage: { status: 'unknown' }, completedAt: at } as const
  // The digest is that of the item as the store last returned it, which also holds when every
  // piece was there already and the loop appended nothing.
  const { contentDigest: finalDigest } = item
  await runStore.completeItem({ ...(await atRun()), scope, itemId, finalDigest, completion })
}

async function importRun(stores: Stores, run: PlannedRun, threadScope: ThreadScope): Promise<void> {
  const { runStore } = stores
  const { runId, thread, visible, terminal } = run
  const scope = { ...threadScope, runId }
  const { settledAt } = terminal
  // The goal comes from the last user message in the list that is not later than the end of the
  // run. With user messages at 110 and 140 and an end at 130, it is the one at 110. If there is
  // none, or it is blank, the thread's title is used.
  const asked = thread.messages.findLast(({ role, createdAt }) => role === 'user' && createdAt <= settledAt)
  const summary = goalSummaryOf(asked?.body.trim() || thread.title)
  const goal = { revision: 1, summary, sourceMessageId: runId }
  await stores.createAndBindRun({ run: { scope, kind: 'discussion', goal, createdAt: settledAt }, now: settledAt })
  // A repeated import can find the run already ended. Its texts are then left alone, and only the
  // settling of run and thread together below is done again.
  if (!(await runStore.getRun({ scope }))?.terminal) {
    await importText(stores, scope, 'reasoning', 'provider-reasoning-summary', visible.analysis, settledAt)
    await importText(stores, scope, 'final-answer', 'provider-answer', visible.answer, settledAt)
    const current = await runStore.getRun({ scope })
    await runStore.settleImportedTerminal({ expected: current!.cursor, scope, terminal })
  }
  await stores.settleRunAndThread({ scope, terminal, now: settledAt })
}

export async function importIntoStore(stores: Stores, plan: ImportPlan): Promise<void> {
  const { canvasScope } = plan.snapshot
  for (const thread of plan.threads) {
    const scope = { ...canvasScope, threadId: thread.threadId }
    const { title, titleSource, participantRefs, createdAt, updatedAt } = thread
    await stores.threadStore.importThread({
      scope,
      title,
      titleSource: titleSource === 'manual' ? 'manual' : 'automatic',
      participantRefs,
      createdAt,
      updatedAt,
      messages: messagesOf(plan, thread, scope),
    })
  }
  for (const run of plan.runs) {
    await importRun(stores, run, { ...canvasScope, threadId: run.thread.threadId })
  }
}
