/*
 * Follows a voice clone from the user's consent, through the price, to the finished node. The
 * helper first has the sample recording generated, then starts a task for the clone and stops at
 * the open consent. One test approves both consent and price, the other tries a foreign account
 * and then declines. Requests to the quote and run paths show how far each task was allowed to go.
 */
import { expect, it } from 'vitest'
import { testDraft } from '#shared/canvas/testing.ts'
import { generationNode, link } from '#shared/generation/requests/testing.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'
import { asRecord } from '#shared/kit/values.ts'
import { RUN_ROOT } from '#shared/models/protocols/run-v2/replies.ts'
import { poolItemIdOf } from '#pages/app/state/model-catalog.ts'
import { until } from '../support/until.ts'
import { connectGenerating } from './generating-tasks.ts'

const modelId = poolItemIdOf('tessary-torvaline-s1')
const CREATE = { method: 'POST', path: RUN_ROOT }
const QUOTE = { method: 'POST', path: `${RUN_ROOT}/quote` }

/** A task that is asked to read a text in the voice of a recording, and waits for the user's consent. */
async function askForClone() {
  const nodes = [
    generationNode('sample', 'audio', { modelId, specId: 'speech', prompt: '湖面很静。' }),
    generationNode('clone', 'audio', { modelId, specId: 'voice-clone', prompt: '白鹭飞起。' }),
  ]
  // The edge makes the recording of the first node the input of the second, which is why the
  // recording has to be generated first.
  const canvas = await connectGenerating(testDraft({ nodes, edges: [link('sample', 'clone')] }))
  const { service, begin, saves } = canvas
  async function generate(index: number) {
    // A reference that is filled in from the answer of the earlier tool call. With index 1 it
    // reads "nodes.1.nodeRef", the clone.
    const nodeRef = { $result: 'canvas_find_nodes', path: `nodes.${index}.nodeRef` } as unknown as JsonObject
    service.script([
      { calls: [{ name: 'canvas_find_nodes', arguments: {} }] },
      { calls: [{ name: 'canvas_generate', arguments: { nodeRef } }] },
      { answer: 'Done.' },
    ])
    const task = await begin('Read it')
    expect(await task.settled()).toBe('waiting-confirmation')
    return task
  }
  const recording = await generate(0)
  await recording.decide((await recording.offered()).confirmationId, 'approve')
  expect(await recording.settled()).toBe('succeeded')
  // The recording was quoted and ordered too. Without this, its requests would be counted in the
  // tests, which expect none before consent and one of each after it.
  service.clearRequests()

  const task = await generate(1)
  const [consent] = Object.values((await task.readGenerations()).voiceConsents!)
  return {
    ...canvas,
    ...task,
    consentId: consent!.record.id,
    told: () => task.told('canvas_generate'),
    // Reads the newest save at each call; index 1 is the clone in the order of the nodes above.
    node: () => asRecord(saves.at(-1)!.nodes[1]!.data),
  }
}

it('a voice is cloned once its use is consented to, for the price that the user takes', async () => {
  const { service, consentId, decide, settled, offered, told, node } = await askForClone()
  // Consent comes before the price: no quote is asked for until the voice may be used.
  expect(service.requests(QUOTE)).toHaveLength(0)
  await decide(consentId, 'approve')
  const { summary, confirmationId } = await until('the price', offered)
  expect(summary).toBe('生成素材 · 云声 · 配音 · 音色克隆；1 积分')
  await decide(confirmationId, 'approve')
  expect(await settled()).toBe('succeeded')
  expect(await told()).toMatch(/"state":"generated"/)
  expect(node().runStatus).toBe('done')
  expect([QUOTE, CREATE].map((filter) => service.requests(filter).length)).toEqual([1, 1])
})

it('a voice is not used when the user declines, nor by the consent of another account', async () => {
  const { service, settings, consentId, decide, settled, told } = await askForClone()
  const held = settings.readSettingsFromDisk()
  // Changes just the user's id and keeps the rest of the settings, so the refusal can come from
  // nothing but the account.
  const signInAs = (id: string) =>
    settings.writeSettingsToDisk({ ...held, cloud: { ...held.cloud, user: { ...held.cloud.user!, id } } } as never)
  signInAs('another')
  await expect(decide(consentId, 'approve')).rejects.toThrow('ACCOUNT_CHANGED')
  // The refused approval left the consent open, so the original account can still answer it.
  signInAs(held.cloud.user!.id)
  await decide(consentId, 'reject')
  // Declining does not fail the task. The refusal goes to the model as the tool's result, and the
  // model then ends with its scripted answer.
  expect(await settled()).toBe('succeeded')
  expect(await told()).toBe('用户没有同意本次生成，没有提交生成任务。不要再次请求。')
  expect(service.requests(QUOTE)).toHaveLength(0)
})
