/*
 * Checks how a run's events are cut into segments and groups, and what the projection lets the
 * page see. Small builders fill in the members a case does not care about, so each case spells out
 * just what it tests. The first suite compares segment ordinals event by event; the second
 * compares labels, item texts and failure members with fixed expectations.
 */
import { describe, expect, it } from 'vitest'
import { RUN } from '../../records/runs/testing.ts'
import type { AssistantRun, RunItem, RuntimeEvent, RunTerminal } from '../../records/runs/types.ts'
import { assistantRuntimeProcessSegmentsV1 } from './process-segments.ts'
import { safeAssistantRunProjectionV1 } from './run-projection.ts'

type Brief = Partial<RuntimeEvent> & Pick<RuntimeEvent, 'kind'>

/**
 * The position serves as id and as time, so it can be compared with the indexes in a segment.
 * Members given in the brief win over the defaults.
 */
const eventsOf = (...events: Brief[]): RuntimeEvent[] =>
  events.map((event, index) => ({ eventId: `e${index}`, scope: RUN, goalRevision: 1, at: index, ...event }))
/**
 * The purpose has to be 'task', since an event with another purpose opens no segment by its
 * modelCallRef.
 */
const call = (modelCallRef: string, kind: RuntimeEvent['kind'] = 'model-request-prepared'): Brief => ({
  kind,
  modelCallRef,
  modelPurpose: 'task',
})
const item = (itemId: string, source: RunItem['source'], members: Partial<RunItem> = {}) =>
  ({ itemId, source, kind: 'tool', state: 'completed', content: '', startedAt: 1, updatedAt: 1, ...members }) as RunItem
/**
 * Without a terminal the run is still waiting for the model; with one, the run takes over its
 * status. The default reason 'test' is looked for again in the failure cases below.
 */
const runOf = (terminal?: Partial<RunTerminal>, members: Partial<AssistantRun> = {}) =>
  ({
    scope: RUN,
    kind: 'model-task',
    status: terminal?.status ?? 'waiting-model',
    goal: { revision: 1, summary: '画海', sourceMessageId: 'm1' },
    executionTruthRefs: [],
    activeItemIds: [],
    ...(terminal && { terminal: { reasonCode: 'test', settledAt: 99, ...terminal } }),
    ...members,
  }) as unknown as AssistantRun

describe('the events of a run', () => {
  const created: Brief = { kind: 'run-created', sourceMessageId: 'm1' }

  /** The segment of each event, by ordinal, and the message at which each group stands. */
  function placesOf(events: readonly RuntimeEvent[], items: readonly RunItem[] = []) {
    const { segments, processGroups } = assistantRuntimeProcessSegmentsV1(events, items)
    // An event that no segment holds gives undefined, so dropped events show up in the
    // expectation.
    const places = events.map(
      (_, index) =>
        segments.find((segment) => segment.events.some((entry) => entry.index === index))?.processSegmentOrdinal,
    )
    return { places, anchors: processGroups.map(({ anchorMessageId }) => anchorMessageId) }
  }

  it('are cut at each call of the model, and grouped by what the user said', () => {
    // Neither event opens a segment, so there is no group either, although the run has a source
    // message.
    expect(placesOf(eventsOf(created, { kind: 'route-frozen' }))).toEqual({
      places: [undefined, undefined],
      anchors: [],
    })
    const events = eventsOf(
      created,
      { kind: 'context-checkpoint-prepared' },
      call('a'),
      { kind: 'context-checkpoint-prepared' },
      call('b'),
      // Late news of the first call.
      call('a', 'model-request-completed'),
      { kind: 'goal-revised', sourceMessageId: 'm2', goalRevision: 2 },
      { kind: 'context-checkpoint-prepared' },
      call('c'),
      { kind: 'context-checkpoint-prepared' },
    )
    // Events 0 and 1 precede call a and join its segment; the checkpoint at 3 looks ahead to call
    // b. The completion at 5 goes back to segment 1. The revision at 6 opens segment 3, which
    // keeps the checkpoint at 7 and binds call c at 8. The last checkpoint has no segment to lead
    // to.
    expect(placesOf(events)).toEqual({ places: [1, 1, 1, 2, 2, 1, 3, 3, 3, undefined], anchors: ['m1', 'm2'] })
  })

  it('go on in a new segment after a tool', () => {
    const start = (itemId: string): Brief => ({ kind: 'item-started', itemId })
    const events = eventsOf(created, call('a'), start('tool'), start('thought'), call('b'))
    const items = [item('tool', 'provider-tool-request'), item('thought', 'provider-reasoning-content')]
    // The tool request marks segment 1, so the thought cuts segment 2. Call b binds to that
    // waiting segment instead of opening a third, and the group stays the same as the user said
    // nothing new.
    expect(placesOf(events, items)).toEqual({ places: [1, 1, 1, 2, 2], anchors: ['m1'] })
  })
})

describe('what the page sees of a run', () => {
  const projectionOf = (run: AssistantRun, events: readonly RuntimeEvent[], items: readonly RunItem[] = []) =>
    safeAssistantRunProjectionV1({ run, events, items: { items }, interrupted: false, undo: 'none' })

  it('never holds what a model or a tool said in private', () => {
    const start = (itemId: string): Brief => ({ kind: 'item-started', itemId })
    const events = eventsOf(call('a'), start('request'), start('owner'), start('thought'), start('answer'))
    const items = [
      item('request', 'provider-tool-request', { content: '读取画布' }),
      item('owner', 'tool-owner', { content: 'secret', acceptedDeltaCount: 3 }),
      item('thought', 'provider-reasoning-content', { content: 'secret', state: 'started' }),
      item('answer', 'provider-answer', { content: '画好了。' }),
    ]
    const projection = projectionOf(runOf(), events, items)
    // The request and the owner show fixed labels in place of their content, and the unfinished
    // thought a general one; the answer alone keeps its text.
    expect(projection.items.map(({ content }) => content)).toEqual([
      '读取当前画布内容',
      '读取当前画布内容已完成',
      '正在分析任务',
      '画好了。',
    ])
    // The count of 3 given above must not get through either, as it would tell how much the tool
    // had sent.
    expect(projection.items[1]?.acceptedDeltaCount).toBe(0)
    const uncertain = projectionOf(runOf({ status: 'recovery-required' }), events, [
      items[0]!,
      item('owner', 'canvas-execution-owner'),
    ])
    // The owner item is completed here too, but a run that ended as recovery-required must not
    // report the step as done.
    expect(uncertain.items[1]?.content).toBe('读取当前画布内容结果需要核对')
  })

  it('tells its steps, and why it ended', () => {
    const events = eventsOf({ kind: 'route-frozen' }, { kind: 'model-request-prepared' })
    const labelsOf = (run: AssistantRun) => projectionOf(run, events).timeline.map(({ label }) => label)
    expect(labelsOf(runOf())).toEqual(['已确定任务路线', '模型正在响应'])
    const lost = runOf({ status: 'failed', reasonCode: 'NETWORK_LOST' })
    // The lost connection rewrites the label of the model step and adds a closing entry.
    expect(labelsOf(lost)).toEqual(['已确定任务路线', '模型连接中断', '任务未完成'])
    expect(projectionOf(runOf({ status: 'succeeded' }), events).failure).toBeNull()
    // The status outweighs the word 'storage' in the first row. In the last two, the claim of
    // never having executed is not passed on, and a single executionTruthRef turns it into
    // 'executed-unknown'.
    const cases: [Partial<RunTerminal>, Partial<AssistantRun>, object][] = [
      [{ status: 'canceled', reasonCode: 'storage' }, {}, { stage: 'cancel' }],
      [{ status: 'failed', reasonCode: 'owner-lost-on-startup' }, {}, { failureClass: 'interrupted' }],
      [{ status: 'failed', executionEvidence: 'never-executed' }, {}, { executionEvidence: undefined }],
      [
        { status: 'failed', executionEvidence: 'never-executed' },
        { executionTruthRefs: [{}] as never },
        { executionEvidence: 'executed-unknown' },
      ],
    ]
    for (const [terminal, members, expected] of cases) {
      const failure = projectionOf(runOf(terminal, members), events).failure!
      // The default gives the key to a failure that lacks it, so that a row can ask for undefined;
      // a real value still overrides it.
      expect({ executionEvidence: undefined, ...failure }).toMatchObject(expected)
      // The raw reason code must not appear among the failure's values.
      expect(Object.values(failure)).not.toContain(terminal.reasonCode ?? 'test')
    }
  })
})
