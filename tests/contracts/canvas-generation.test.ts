/*
 * Follows a paid generation from the call of the model through the offer and the user's decision
 * to the saved canvas, against a scripted service. Most tests share askForPicture: they let the
 * task settle at its offer, arrange a fault or a balance, decide, and let it settle again.
 * Counting the orders that reach the service shows that a lost answer or a recovery does not order
 * twice.
 */
import { existsSync } from 'node:fs'
import { describe, expect, it } from 'vitest'
import type { JsonObject } from '#shared/kit/canonical-json.ts'
import { testDraft } from '#shared/canvas/testing.ts'
import { asRecord } from '#shared/kit/values.ts'
import { RUN_ROOT } from '#shared/models/protocols/run-v2/replies.ts'
import { DEFAULT_LIMITS } from '#shared/settings/task-spending.ts'
import { generationEditor } from '#main/assistant/records/generation/editor.ts'
import { readMainActivities } from '#main/assistant/loop/presentation/main-presentation.ts'
import type { HarnessTaskRuntimeOptions } from '#main/assistant/loop/runtime/task-runtime.ts'
import { until } from '../support/until.ts'
import { generationNode } from '#shared/generation/requests/testing.ts'
import { poolItemIdOf } from '#pages/app/state/model-catalog.ts'
import { connectGenerating, lake, resultOf } from './generating-tasks.ts'

/**
 * These patterns serve both to count requests and to aim faults, so a fault on POLL leaves the
 * order itself untouched.
 */
const CREATE = { method: 'POST', path: RUN_ROOT }
const POLL = { method: 'GET', path: `${RUN_ROOT}/tasks/*` }

/** A task whose model has the one picture of the canvas generated, and then ends. */
async function askForPicture(terms: Partial<HarnessTaskRuntimeOptions> = {}, isAutomatic = false) {
  const canvas = await connectGenerating(testDraft({ nodes: [lake()] }), terms)
  const { service, saves, begin } = canvas
  // Points into the answer of the search, which therefore has to come first in the script.
  const nodeRef = { $result: 'canvas_find_nodes', path: 'nodes.0.nodeRef' } as unknown as JsonObject
  service.script([
    { calls: [{ name: 'canvas_find_nodes', arguments: {} }] },
    { calls: [{ name: 'canvas_generate', arguments: { nodeRef } }] },
    { answer: 'Done.' },
  ])
  const task = await begin('Paint it', isAutomatic)
  return {
    ...canvas,
    ...task,
    // These are functions because the task goes on after they are handed out: each call reads the
    // state of that moment, and node() the newest save.
    told: () => task.told('canvas_generate'),
    node: () => asRecord(saves.at(-1)!.nodes[0]!.data),
    creates: () => service.requests(CREATE).length,
  }
}

describe('a picture that the assistant generates', () => {
  it('is paid for once the user has taken its price, and stands on the saved canvas', async () => {
    const { settled, offered, decide, told, readRun, node, creates, observedSteps } = await askForPicture()
    expect(await settled()).toBe('waiting-confirmation')
    const { confirmationId, summary } = await offered()
    expect(summary).toBe('生成素材 · 云绘 · 通用 · 1K；3 积分')
    // While the offer is open, nothing has been ordered.
    expect(creates()).toBe(0)
    await decide(confirmationId, 'approve')
    expect(await settled()).toBe('succeeded')
    expect(await told()).toMatch(/"state":"generated"/)
    expect((await readRun()).executionTruthRefs).toMatchObject([{ owner: 'generation-task', state: 'verified' }])
    const { runStatus, generatedAsset } = node()
    expect(runStatus).toBe('done')
    expect(existsSync(String(asRecord(generatedAsset).path))).toBe(true)
    expect(creates()).toBe(1)
    // The comparison covers order and number: a repeated or missing step fails as well as a
    // misplaced one.
    const steps = 'capability quote submission approval create task-ack status result download'
    expect([...observedSteps]).toEqual(steps.split(' '))
  })

  it('is shown as being made while it is made', async () => {
    const { settled, offered, decide, readRun, service, store, tasks } = await askForPicture()
    await settled()
    let phase: string | undefined
    const readPhase = async () => {
      phase = (await readMainActivities(store.runStore as never, await readRun()))!.at(-1)!.phase
    }
    const stopListening = tasks.subscribeProgress(() => void readPhase())
    // Holding the task keeps it unfinished until release(), which leaves time to see the phase.
    // The fault must be in place before the approval, since that sets off the order.
    service.addFault({ ...CREATE, kind: 'hold-task' })
    await decide((await offered()).confirmationId, 'approve')
    // The phase alone comes from the records; a poll as well shows that the service has been asked
    // about the held task.
    await until('the word for it', () => phase === 'generating' && service.requests(POLL).length > 0)
    stopListening()
    service.release()
    expect(await settled()).toBe('succeeded')
  })

  it('is not begun when the user declines, and the model hears it', async () => {
    const { settled, offered, decide, told, creates, node } = await askForPicture()
    await settled()
    await decide((await offered()).confirmationId, 'reject')
    // Declining does not fail the run: the model is told of it, and its closing answer ends the
    // task as succeeded.
    expect(await settled()).toBe('succeeded')
    expect(await told()).toBe('用户没有同意本次生成，没有提交生成任务。不要再次请求。')
    expect(creates()).toBe(0)
    expect(node().runStatus).toBeUndefined()
  })

  it('needs no question in a task that may spend by itself', async () => {
    const { settled, told } = await askForPicture({}, true)
    // The first settling is already the end, with no offer to decide on in between.
    expect(await settled()).toBe('succeeded')
    expect(await told()).toMatch(/"state":"generated"/)
  })

  it('frees its node when the service fails, and the model hears that too', async () => {
    const { service, settled, offered, decide, told, node } = await askForPicture()
    await settled()
    // Added only after the price was offered, so that the failure falls into the generation and
    // not into the steps before it.
    service.addFault({ kind: 'fail-task' })
    await decide((await offered()).confirmationId, 'approve')
    await settled()
    expect(await told()).toMatch(/"state":"failed"/)
    expect(node()).not.toHaveProperty('runAsyncTaskId')
  })

  it('is refused with too few points, and the model hears that this was the reason', async () => {
    const { service, settled, offered, decide, told, node } = await askForPicture()
    await settled()
    // One point is below the price of 3 that this canvas is offered. It is set after the offer, so
    // the shortage shows only once the user has approved.
    service.setBalance(1)
    await decide((await offered()).confirmationId, 'approve')
    expect(await settled()).toBe('succeeded')
    expect(await told()).toMatch(/"state":"rejected","reason":"点数不足/)
    expect(node()).not.toHaveProperty('runOwner')
  })

  it('is ordered once although the answer to the order was lost', async () => {
    const { service, settled, offered, decide, told, creates } = await askForPicture()
    await settled()
    // The service receives the order, but the connection closes before the answer is through. A
    // count of 1 together with a generated picture shows that the task was found again and not
    // ordered anew.
    service.addFault({ kind: 'close-after', ...CREATE })
    await decide((await offered()).confirmationId, 'approve')
    await settled()
    expect(await told()).toMatch(/"state":"generated"/)
    expect(creates()).toBe(1)
  })

  it('is fetched by a recovery when its result could not be read', async () => {
    const { service, settled, offered, decide, creates, tasks, scope, readRun, node, focused } = await askForPicture()
    await settled()
    // With 'always' the reading cannot succeed on a later attempt, so the run comes to rest in
    // recovery-required although the order was placed.
    service.addFault({ kind: 'status', status: 500, times: 'always', ...POLL })
    await decide((await offered()).confirmationId, 'approve')
    expect(await settled()).toBe('recovery-required')
    // Must come before the recovery, which would otherwise meet the same status 500.
    service.clearFaults()
    await tasks.recoverRun!({ scope, trigger: 'user-resume' } as never)
    expect(node().runStatus).toBe('done')
    expect(focused.at(-1)).toMatchObject({ targetNodeIds: ['lake'], presentation: 'inspect', centerTargets: true })
    expect((await readRun()).executionTruthRefs).toHaveLength(1)
    // The recovery fetches the result of the first order: still one create, and one entry in the
    // run.
    expect(creates()).toBe(1)
  })

  it('waits for the user when it would pass the limit of the task', async () => {
    // The limit of 2 is below the price of 3, so the first wait is about the limit and not about
    // the price. The offer can be awaited only after the limit has been raised to 5.
    const readTaskSpending = () => ({ ...DEFAULT_LIMITS, image: '2' })
    const { settled, tasks, scope, readGenerations, offered, decide, told } = await askForPicture({ readTaskSpending })
    expect(await settled()).toBe('waiting-confirmation')
    const [pauseId] = Object.keys((await readGenerations()).spendingPauses!)
    await tasks.amendMaterialLimit!({ scope, pauseId: pauseId!, limitPoints: '5' } as never)
    await until('the price', async () => (await offered()).confirmationId)
    await decide((await offered()).confirmationId, 'approve')
    expect(await settled()).toBe('succeeded')
    expect(await told()).toMatch(/"state":"generated"/)
  })
})

it('a Midjourney picture is varied as such: by an action that its service offers, on a node of its own', async () => {
  const imagine = { modelId: poolItemIdOf('tessary-image-imagine'), aspectRatio: '1:1', prompt: '一座灯塔' }
  const draft = testDraft({ nodes: [generationNode('tower', 'image', imagine), generationNode('child', 'image')] })
  const { service, begin, saves } = await connectGenerating(draft)
  const refOf = (index: number) => ({ $result: 'canvas_find_nodes', path: `nodes.${index}.nodeRef` })
  const find = { calls: [{ name: 'canvas_find_nodes', arguments: {} }] }
  service.script([
    find,
    { calls: [{ name: 'canvas_generate', arguments: { nodeRef: refOf(0) } }] },
    { answer: 'Done.' },
  ])
  const first = await begin('Paint it')
  await first.settled()
  await first.decide((await first.offered()).confirmationId, 'approve')
  expect(await first.settled()).toBe('succeeded')

  // The variation picks a candidate from the pictures of tower, so this script is set only after
  // the first task has succeeded.
  const midjourneyAction = { sourceNodeRef: refOf(0), action: 'vary_strong', candidate: 2 }
  service.script([
    find,
    { calls: [{ name: 'canvas_set_node_settings', arguments: { nodeRef: refOf(1), midjourneyAction } }] },
    { calls: [{ name: 'canvas_generate', arguments: { nodeRef: refOf(1) } }] },
    { answer: 'Done.' },
  ])
  const second = await begin('Vary the second one')
  await second.settled()
  const offer = await second.offered()
  expect(offer.summary).toBe('生成素材 · 云绘 · Midjourney · 标准 1K；8 积分')
  await second.decide(offer.confirmationId, 'approve')
  expect(await second.settled()).toBe('succeeded')
  const { prompt, generatedAssets } = asRecord(saves.at(-1)!.nodes[1]!.data)
  // No call writes a prompt to the child; it takes over that of tower.
  expect(prompt).toBe('一座灯塔')
  expect(generatedAssets).toHaveLength(4)
})

it('a voice is named on the card, and told to the model as the settings take it when the user changes it', async () => {
  const { service, begin, tasks } = await connectGenerating(testDraft())
  const draft = { kind: 'audio', purpose: 'speech', content: '湖面很静。' }
  service.script([
    { calls: [{ name: 'canvas_create_draft', arguments: draft }] },
    { calls: [{ name: 'canvas_generate', arguments: { nodeRef: resultOf('canvas_create_draft', 'nodeRef') } }] },
    { answer: 'Done.' },
  ])
  const { scope, settled, offered, readRun, readGenerations } = await begin('Read it')
  expect(await settled()).toBe('waiting-confirmation')
  const { confirmationId, review } = await offered()
  expect(review).toMatchObject({ audioSettings: { voice: 'warm-female', voiceLabel: '温暖女声' } })
  const editor = generationEditor(await readRun(), await readGenerations())!
  // Keeps the selection as it stands and changes the voice alone.
  const selection = { ...editor.selection, parameters: { ...editor.selection.parameters, voice: 'calm-male' } }
  await tasks.amendGeneration!({ scope, confirmationId, selection } as never)
  // No approval follows: the amendment by itself has to carry the task to its end.
  await until('the end', async () => (await readRun()).terminal)
  // The model is told the label that belongs to calm-male. The whole last turn is searched, so the
  // place of the words in it does not matter.
  expect(JSON.stringify(service.turns().at(-1))).toContain('沉稳男声')
})
