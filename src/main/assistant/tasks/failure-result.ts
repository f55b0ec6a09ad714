/*
 * Writes the public explanation of a failure into an open run as one item, in three store steps:
 * start, a single delta, completion. The item id is derived from the run and the failure class, so
 * a repeated call finds what an earlier one left and does just the steps still missing. Wrong
 * input, a bad clock or stored content that differs ends in an error with a code.
 */
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { assistantPublicFailureForReasonV1, type ReasonFailure } from '../records/failures/public-failures.ts'
import type { AssistantRun, RunItem } from '../records/runs/types.ts'
import type { RuntimeStore } from '../store/types.ts'
import { findRunItem } from './final-answer.ts'

type RunStore = Pick<
  RuntimeStore['runStore'],
  'getRun' | 'readItems' | 'startItem' | 'appendItemDelta' | 'completeItem'
>

export interface FailureResultInput {
  readonly clock: () => number
  readonly reasonCode: string
  readonly runtimeStore: { readonly runStore: RunStore }
  readonly scope: RunScope
  readonly toolFailureEvidence?: unknown
}

const CODE = 'ASSISTANT_RUNTIME_PUBLIC_FAILURE'

function fail(reason: 'INVALID' | 'CONFLICT' | 'CLOCK_INVALID'): never {
  const code = `${CODE}_${reason}`
  throw Object.assign(new Error(code), { code })
}

/**
 * Leaves the sentence that explains a failure in the run that is about to end. Null for a run that takes nothing more. A
 * repeated call goes on where an interrupted one stopped.
 */
export async function appendAssistantPublicFailureResultV1(
  input: FailureResultInput,
): Promise<{ readonly failure: ReasonFailure; readonly item: RunItem } | null> {
  const { clock, reasonCode, runtimeStore, toolFailureEvidence } = input
  const { runStore } = runtimeStore ?? {}
  if (typeof clock !== 'function' || !runStore) return fail('INVALID')
  const scope = runScope(input.scope)
  const failure = assistantPublicFailureForReasonV1(reasonCode, toolFailureEvidence)
  const { failureClass, message } = failure
  // The same scope and failure class give the same id, which is what makes a repeat find its item.
  // Two reason codes of one class therefore share one item.
  const itemId = `public-failure-${digest('assistant-runtime-public-failure-v1', { scope, failureClass }).slice(0, 24)}`

  function now(): number {
    const time = clock()
    return Number.isSafeInteger(time) && time >= 0 ? time : fail('CLOCK_INVALID')
  }
  async function atRun(): Promise<
    Pick<AssistantRun, 'scope'> & { expected: AssistantRun['cursor']; goalRevision: number }
  > {
    // Read anew for each write, so that the expected cursor takes in what the step before has
    // changed.
    const run = await runStore!.getRun({ scope })
    return run ? { expected: run.cursor, scope, goalRevision: run.goal.revision } : fail('CONFLICT')
  }
  const assertSame = (item: RunItem) => (item.content === message ? item : fail('CONFLICT'))

  const run = await runStore.getRun({ scope })
  // A run that is missing here gives null; one that disappears after this point makes `atRun`
  // throw a conflict.
  if (!run || run.terminal || run.stopIntent) return null
  let item = await findRunItem(runStore, scope, itemId)
  if (!item) {
    const { expected, goalRevision } = await atRun()
    const start = {
      schema: 'assistant-realtime-item-start-v1',
      scope,
      itemId,
      kind: 'result',
      source: 'harness-understanding',
      startedAt: now(),
    } as const
    item = await runStore.startItem({ expected, goalRevision, item: start })
  }
  if (item.state === 'completed') return deepFreeze({ failure, item: assertSame(item) })
  // No accepted delta means the item was started without text, so the whole message goes in as
  // delta 1. An item resumed with one delta skips this, and with two it ends as a conflict below.
  if (item.acceptedDeltaCount === 0) {
    item = await runStore.appendItemDelta({ ...(await atRun()), itemId, deltaIndex: 1, delta: message, now: now() })
  }
  if (item.acceptedDeltaCount !== 1) return fail('CONFLICT')
  // The digest comes from the stored item, and just after its content was found equal to the
  // message.
  const { contentDigest: finalDigest } = assertSame(item)
  const completion = { finishReason: 'failed', usage: { status: 'unknown' }, completedAt: now() } as const
  item = await runStore.completeItem({ ...(await atRun()), itemId, finalDigest, completion })
  return deepFreeze({ failure, item })
}
