/*
 * Runs an assistant task over a canvas that holds a recording linked to an empty result node,
 * against the local cloud service. A first task generates the recording and is approved, so that
 * the second task has finished audio to work from. Each test takes over that second task while it
 * waits for the user, then decides, waits for it to settle and compares three things: the requests
 * the service received, what the model was told and the nodes last saved. Cloning a voice needs
 * two decisions, consent and then price, while transcribing needs only the price.
 */
import { expect, it } from 'vitest'
import { testDraft } from '#shared/canvas/testing.ts'
import { generationNode, link } from '#shared/generation/requests/testing.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'
import { asRecord } from '#shared/kit/values.ts'
import { RUN_ROOT } from '#shared/models/protocols/run-v2/replies.ts'
import { poolItemIdOf } from '#pages/app/state/model-catalog.ts'
import { until } from '../support/until.ts'
import { connectGenerating, resultOf } from './generating-tasks.ts'

const SPEAKER = { modelId: poolItemIdOf('tessary-torvaline-s1') }
const LISTENER = { modelId: poolItemIdOf('tessary-transcribe-cloud') }
const CREATE = { method: 'POST', path: RUN_ROOT }
const QUOTE = { method: 'POST', path: `${RUN_ROOT}/quote` }

/** A task that is to make something of a recording on the canvas, and waits for the user. */
async function askFor(result: object, ...nextCalls: readonly object[]) {
  const nodes = [
    generationNode('recording', 'audio', { ...SPEAKER, specId: 'speech', prompt: '湖面很静。' }),
    generationNode('result', 'audio', result),
  ]
  const canvas = await connectGenerating(testDraft({ nodes, edges: [link('recording', 'result')] }))
  const { service, begin, saves } = canvas
  async function generate(index: number) {
    // The reference is filled in from the answer of canvas_find_nodes, so index has to match the
    // order in which the draft lists its nodes: 0 is the recording, 1 the result.
    const nodeRef = { $result: 'canvas_find_nodes', path: `nodes.${index}.nodeRef` } as unknown as JsonObject
    const calls = [
      { name: 'canvas_find_nodes', arguments: {} },
      { name: 'canvas_generate', arguments: { nodeRef } },
    ]
    // One scripted answer for each call, then the closing one. The calls in nextCalls are scripted
    // for the recording's task too, where they concern the recording itself.
    service.script([...[...calls, ...nextCalls].map((call) => ({ calls: [call as never] })), { answer: 'Done.' }])
    const task = await begin('Go on')
    expect(await task.settled()).toBe('waiting-confirmation')
    return task
  }
  const recording = await generate(0)
  await recording.decide((await recording.offered()).confirmationId, 'approve')
  expect(await recording.settled()).toBe('succeeded')
  // Drops the requests that the recording caused, so that later counts concern the second task
  // alone.
  service.clearRequests()
  // Fields of the second task replace those of the canvas with the same name. The node is looked
  // up at each call, so node() shows the save that is last at that moment.
  return { ...canvas, ...(await generate(1)), node: () => asRecord(saves.at(-1)!.nodes[1]!.data) }
}

async function askForVoice() {
  const task = await askFor({ ...SPEAKER, specId: 'voice-clone', prompt: '白鹭飞起。' })
  const [consent] = Object.values((await task.readGenerations()).voiceConsents!)
  return { ...task, consentId: consent!.record.id }
}

it('a voice is cloned once its use is consented to, for the price that the user takes', async () => {
  const { service, consentId, decide, settled, offered, told, node } = await askForVoice()
  expect(service.requests(QUOTE)).toHaveLength(0)
  await decide(consentId, 'approve')
  // The confirmation for the price exists only after the consent, so it is polled for; its id is
  // another one than consentId.
  const { summary, confirmationId } = await until('the price', offered)
  expect(summary).toBe('生成素材 · 云声 · 配音 · 音色克隆；1 积分')
  await decide(confirmationId, 'approve')
  expect(await settled()).toBe('succeeded')
  expect(await told('canvas_generate')).toMatch(/"state":"generated"/)
  expect(node().runStatus).toBe('done')
  expect([QUOTE, CREATE].map((filter) => service.requests(filter).length)).toEqual([1, 1])
})

it('a voice is not used when the user declines, nor by the consent of another account', async () => {
  const { service, settings, consentId, decide, settled, told } = await askForVoice()
  const held = settings.readSettingsFromDisk()
  // Replaces only the user's id and keeps the rest of the settings, so the account is all that
  // differs.
  const signInAs = (id: string) =>
    settings.writeSettingsToDisk({ ...held, cloud: { ...held.cloud, user: { ...held.cloud.user!, id } } } as never)
  signInAs('another')
  await expect(decide(consentId, 'approve')).rejects.toThrow('ACCOUNT_CHANGED')
  signInAs(held.cloud.user!.id)
  // The refused attempt before has not used up the consent: its own account can still decide on
  // it.
  await decide(consentId, 'reject')
  expect(await settled()).toBe('succeeded')
  expect(await told('canvas_generate')).toBe('用户没有同意本次生成，没有提交生成任务。不要再次请求。')
  expect(service.requests(QUOTE)).toHaveLength(0)
})

it('what is said in a recording is written beside it, where the model can read it', async () => {
  const nodeRef = resultOf('canvas_generate', 'nodeRef')
  const read = { name: 'canvas_read_node', arguments: { nodeRef } }
  const { offered, decide, settled, told, saves } = await askFor({ ...LISTENER, specId: 'transcribe' }, read)
  const { summary, confirmationId } = await offered()
  expect(summary).toBe('转写素材 · 云声 · 转写 · 标准转写；0.1 积分')
  await decide(confirmationId, 'approve')
  expect(await settled()).toBe('succeeded')
  // The draft had two nodes, so the transcript is the third, at index 2.
  const { text } = asRecord(saves.at(-1)!.nodes[2]!.data)
  expect(text).toMatch(/^【示例转写】/)
  expect(JSON.parse((await told('canvas_read_node'))!)).toMatchObject({ kind: 'text', content: { text } })
})
