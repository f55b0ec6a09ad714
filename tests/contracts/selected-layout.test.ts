/*
 * Follows a selected-layout request from the user's message to its end, with a model that plays
 * back a given answer. The table first fixes which messages are taken up as layouts at all. Then
 * openLayout wires store, prepared actions and runtime together, and its start() hands in a
 * message and returns a completion to await before the stored run is read. A run ends up as a
 * question to the user, a failure for a bad plan, or a cancellation.
 */
import { describe, expect, it, vi } from 'vitest'
import {
  type SelectedLayoutContext,
  tryAssistantSelectedLayoutRequestV1,
} from '#main/assistant/cloud-agent/layout/layout-contract.ts'
import { createAssistantSelectedLayoutRuntimeV1 } from '#main/assistant/cloud-agent/layout/layout-runtime.ts'
import type { TaskChat } from '#main/assistant/cloud-agent/task/task-options.ts'
import { createConnectedChat } from '#main/assistant/context/chat/connected-chat.ts'
import { createActionContext } from '#main/assistant/control/actions/action-context.ts'
import { createPreparedActions } from '#main/assistant/control/actions/prepared-actions.ts'
import { readCanvasRuntimeReference } from '#main/assistant/control/projection/canvas-reference.ts'
import { createReadOnlyModelRecoveryPreflight } from '#main/assistant/control/recovery/recovery-preflight.ts'
import { THREAD } from '#main/assistant/records/runs/testing.ts'
import { createAssistantRuntimeStoreV1 } from '#main/assistant/store/runtime-store.ts'
import type { ModelTaskInput } from '#main/assistant/tasks/model-task-runtime.ts'
import type { CloudRuntime } from '#main/generation/runs/task/register.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { codePointChunks } from '#shared/kit/values.ts'
import { pause } from '#shared/kit/waiting.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { modelOf } from './cloud-task.ts'
import { connectSignedIn } from './connection.ts'

type StreamArguments = readonly [unknown, unknown, unknown, (delta: string) => void, { readonly signal?: AbortSignal }]

const SCHEMA = 'assistant-selected-layout-context-v1'
/**
 * y is a ninth of x, so 'b' at x 900 stands at y 100 while 'a' stands at 0: the two nodes are out
 * of line.
 */
const nodeOf = (nodeRef: string, x: number) => ({ nodeRef, type: 'text', x, y: x / 9, width: 300, height: 200 })

/** Holds the selection and nothing else. */
function summaryOf(changes: object = {}) {
  const facts = {
    sceneRevision: 4,
    selectedNodeRefs: ['a', 'b'],
    nodes: [nodeOf('a', 0), nodeOf('b', 900)],
    visibleEdges: [] as unknown[],
    viewport: { x: 0, y: 0, scale: 1 },
    ...changes,
  }
  // The digest covers the layout schema and the facts, changes included. A summary changed through
  // summaryOf therefore has a matching digest, while one spread from SUMMARY keeps the old one:
  // sceneRevision 5 beside a digest made for 4 is turned down.
  const contextDigest = digest(SCHEMA, { schema: SCHEMA, ...facts })
  const schema = 'assistant-safe-canvas-summary-v1'
  return { ...facts, schema, selectedNodeCount: facts.selectedNodeRefs.length, summary: '两段文字', contextDigest }
}
const SUMMARY = summaryOf()

describe('a message', () => {
  it.each<[string, string, object, readonly string[], boolean]>([
    ['with the wish', '把它们对齐', SUMMARY, [], true],
    ['that only asks for advice', '只给建议，怎么排列更好？', SUMMARY, [], false],
    ['that forbids a change', '看看布局，不要移动', SUMMARY, [], false],
    ['with an attachment', '把它们对齐', SUMMARY, ['x'], false],
    ['about one node', '把它对齐', summaryOf({ selectedNodeRefs: ['a'], nodes: [nodeOf('a', 0)] }), [], false],
    ['beside more than the selection', '把它们对齐', { ...SUMMARY, creationContext: {} }, [], false],
    ['beside another canvas', '把它们对齐', { ...SUMMARY, sceneRevision: 5 }, [], false],
  ])('%s: “%s”', (_name, body, summary, attachmentRefs, isLayout) => {
    expect(tryAssistantSelectedLayoutRequestV1(body, attachmentRefs, summary) !== null).toBe(isLayout)
  })
})

/** `answer` is what the model writes; without one it thinks until it is stopped. */
async function openLayout(answer?: string, isStoppedWhenAsked = false) {
  const { cloud, service, session, settings } = await connectSignedIn()
  // A plain answer: its plan is all that is asked for.
  const { processStream: _stream, ...model } = await modelOf({ ...session(), baseUrl: service.baseUrl })
  const items = [{ id: 'pool-1', capability: 'assistant', accessType: 'cloud', cloud: model }]
  const readSettings = () =>
    ({ ...settings.readSettingsFromDisk(), model: { pool: { items } } }) as unknown as DesktopSettings
  const runtimeStore = createAssistantRuntimeStoreV1({ ownedRoot: temporaryFolder() })
  await runtimeStore.threadStore.createThread({ scope: THREAD, now: 1 })
  const ids = { next: 0 }
  const createId = (kind: string) => `${kind}-${(ids.next += 1)}`
  const clock = Date.now
  const asked: { signal?: AbortSignal | undefined } = {}
  const runCloudRuntimeStream = async (...[, , , onDelta, { signal }]: StreamArguments) => {
    asked.signal = signal
    // With no answer the call waits on the signal for up to a minute, so such a run has to be
    // cancelled by its test.
    if (answer === undefined) await pause(60_000, signal)
    // A plan is longer than 100 code points, so it arrives in several deltas before the whole
    // output is returned.
    for (const piece of codePointChunks(answer ?? '', 100)) onDelta(piece)
    return { ok: true, output: answer, deliveryCapability: 'streaming' }
  }
  const actions = createPreparedActions(createActionContext({ runtimeStore, clock, createId }))
  const tasks = createAssistantSelectedLayoutRuntimeV1({
    clock,
    createId,
    readSettings,
    runtimeStore: runtimeStore as never,
    productCoordinator: {
      // The action is prepared first, and the stop comes while the runtime still waits for this
      // method. cancelRun is not awaited; waiting for the aborted signal makes sure the stop has
      // taken hold before the method returns.
      async prepareSelectedLayout(input): Promise<void> {
        await actions.prepareSelectedLayout(input)
        if (!isStoppedWhenAsked) return
        void tasks.cancelRun({ scope: input.scope })
        await vi.waitUntil(() => asked.signal!.aborted)
      },
    },
    recoveryPreflight: createReadOnlyModelRecoveryPreflight(runtimeStore) as never,
    runAgentChat: createConnectedChat({
      cloud,
      settings: { readSettingsFromDisk: readSettings },
      runtime: { runCloudRuntimeStream } as unknown as CloudRuntime,
    }) as unknown as TaskChat,
  })
  // Returns once the run is started, not finished: completion settles later, and scope is the
  // thread plus the new runId, which store reads and cancelRun need.
  async function start(userMessage = '把它们重新排成一行') {
    const input = {
      scope: THREAD,
      sourceMessageId: 'm1',
      userMessage,
      attachmentRefs: [],
      safeCanvasSummary: SUMMARY,
      canvasRuntimeReference: await readCanvasRuntimeReference(runtimeStore.threadStore, THREAD),
      assistantModeId: 'ask-each-step',
      capability: { answerStreaming: 'native', reasoning: 'none', toolEvents: 'none' },
    }
    const started = await tasks.startSelectedLayout(input as unknown as ModelTaskInput)
    if (!started.handled) throw new Error('not handled')
    return { ...started, scope: { ...THREAD, runId: started.runId } }
  }
  const lastWords = async () => (await runtimeStore.threadStore.readMessages({ scope: THREAD, limit: 9 })).items.at(-1)
  return { lastWords, runtimeStore, start, tasks }
}

const { contextDigest } = SUMMARY satisfies Pick<SelectedLayoutContext, 'contextDigest'>
/**
 * For 'a' and 'b' the moves are (10, 0) and (10, -100). The second takes 'b' from y 100 to 0, so
 * both end on one line. The plan repeats the contextDigest of SUMMARY, which ties it to this
 * selection.
 */
const planOf = (nodes: readonly string[]) => {
  const moves = nodes.map((node, index) => ({ type: 'v2_move_node', node, deltaX: 10, deltaY: -100 * index }))
  const plan = { schema: 'assistant-selected-layout-plan-v1', contextDigest, goalRevision: 1, planRevision: 1, moves }
  return `<tessary-actions>${JSON.stringify(plan)}</tessary-actions>`
}

it('the model proposes a move for each selected node, and the user is asked', async () => {
  const { runtimeStore, start } = await openLayout(planOf(['a', 'b']))
  const { completion, scope } = await start()
  await completion
  const run = (await runtimeStore.runStore.getRun({ scope }))!
  const { items } = await runtimeStore.runStore.readEvents({ scope, limit: 99 })
  expect(items.map(({ kind }) => kind)).toContain('model-request-completed')
  expect(run).toMatchObject({ status: 'waiting-confirmation' })
  // toMatchObject compares array lengths but lets {} match any object, so this checks for two
  // moves and for the second one's deltaY of -100.
  expect(items.at(-1)).toMatchObject({ actionIntent: { selectedNodeIds: ['a', 'b'], moves: [{}, { deltaY: -100 }] } })
})

// The first answer moves one of the two selected nodes; the second holds a full plan but puts
// words before the tag. Both end the run as failed with the same reason code, and the user is told
// in the thread.
it.each([
  ['leaves out a node', planOf(['a'])],
  ['explains itself', `好的。${planOf(['a', 'b'])}`],
])('a plan that %s changes nothing', async (_name, answer) => {
  const { lastWords, runtimeStore, start } = await openLayout(answer)
  const { completion, scope } = await start()
  await completion
  const { terminal } = (await runtimeStore.runStore.getRun({ scope }))!
  expect(terminal).toMatchObject({ status: 'failed', reasonCode: 'selected-layout-plan-invalid' })
  expect((await lastWords())!.body).toMatch(/^模型没有给出可安全执行的布局计划/)
})

it('a stop ends the run and says so', async () => {
  const { lastWords, runtimeStore, start, tasks } = await openLayout()
  const { completion, scope } = await start()
  // A stop for another runId is answered with not-found and must leave this run going, or the
  // later cancelRun would not report cancel-requested.
  expect(await tasks.cancelRun({ scope: { ...scope, runId: 'other' } })).toEqual({ ok: false, status: 'not-found' })
  expect(
    [scope, { ...scope, runId: 'other' }, {}].map((each) => tasks.ownsRun({ scope: each as typeof scope })),
  ).toEqual([true, false, false])
  // The answer says only that the stop is under way. The terminal state and the closing message
  // are read after completion, when they have been stored.
  expect(await tasks.cancelRun({ scope })).toEqual({ ok: true, status: 'cancel-requested' })
  await completion
  expect((await runtimeStore.runStore.getRun({ scope }))!.terminal).toMatchObject({ status: 'canceled' })
  expect((await lastWords())!.body).toBe('已停止，本次没有修改画布。')
})

// The prepared action already exists when the stop lands, so the run must end as canceled and not
// remain waiting for a confirmation.
it('a stop that comes just as the user is asked ends the run too', async () => {
  const { runtimeStore, start } = await openLayout(planOf(['a', 'b']), true)
  const { completion, scope } = await start()
  await completion
  expect((await runtimeStore.runStore.getRun({ scope }))!.terminal).toMatchObject({ status: 'canceled' })
})
