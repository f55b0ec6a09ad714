/*
 * Sends one question from a test page over the assistant's own channel and follows it to the
 * answer of a model from the signed-in user's catalogue. The connected chat takes its credentials
 * from the cloud connection and runs through the cloud runtime, so the request passes through all
 * the parts registered here. The answer comes back twice: whole, and in pieces on the stream
 * channel.
 */
import { expect, it } from 'vitest'
import { images } from '#desktop/images.ts'
import { createConnectedChat } from '#main/assistant/context/chat/connected-chat.ts'
import { registerAssistantThreadChatIpc } from '#main/assistant/control/channel/agent-chat.ts'
import { createTestBridge } from '#main/application/shell/testing/test-bridge.ts'
import { registerCloudRuntime } from '#main/generation/runs/task/register.ts'
import { ASSISTANT_CHANNELS, ASSISTANT_OWN_CHANNELS } from '#shared/bridge/assistant.ts'
import { modelConfigOf } from '#shared/generation/requests/testing.ts'
import { connectSignedIn } from './connection.ts'

it('answers a single question of the page with the account’s own model', async () => {
  const { cloud, session, settings, userDataPath } = await connectSignedIn()
  const { models } = await cloud.getCloudModelCatalog(session())
  const model = modelConfigOf(models)
  const runtime = registerCloudRuntime({ cloud, images, userDataPath })
  const { page, registrar } = createTestBridge()
  const { dispose } = registerAssistantThreadChatIpc({
    registrar,
    runtimeStore: {},
    canvasStorageRuntime: {} as never,
    // The catalogue's model is laid over the settings at each read, without being written to disk.
    readSettingsFromDisk: () => ({ ...settings.readSettingsFromDisk(), model }),
    runAgentChat: createConnectedChat({ cloud, settings, runtime }),
  })
  const request = { requestId: 'r1', userMessage: '写一句关于海的话', recentMessages: [] }
  const answer = await page.request(ASSISTANT_OWN_CHANNELS.agentChat, request)
  expect(answer).toMatchObject({ ok: true, output: expect.any(String) })
  const pieces = page.received(ASSISTANT_CHANNELS.onAgentChatStream)
  // The last piece must be marked as final and carry the id of the request, by which a page can
  // tell whose stream has ended.
  expect(pieces.at(-1)).toMatchObject({ requestId: 'r1', envelope: { final: true } })
  dispose()
})
