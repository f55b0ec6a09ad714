/*
 * Drives the assistant the way the page does: commands pass through a test bridge to the
 * registered assistant, which works against a signed-in service with scripted answers. What has to
 * outlive a restart is made outside `start`, so a second `start` meets the folders that the first
 * one wrote to. `say` returns before the run is over, so the tests poll `read` until the run has
 * reached the state they need.
 */
import { expect, it } from 'vitest'
import { registerAssistant } from '#main/assistant/register.ts'
import { createGenerationPriceCatalog } from '#main/generation/manual/prices/price-catalog.ts'
import { createTestBridge } from '#main/application/shell/testing/test-bridge.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { ASSISTANT_CHANNELS, ASSISTANT_OWN_CHANNELS } from '#shared/bridge/assistant.ts'
import type { RunDetail } from '#shared/bridge/assistant-projection.ts'
import type { RuntimeAnswer, RuntimeCommand, RuntimeCommandType } from '#shared/bridge/assistant-runtime.ts'
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { encodeAssistantAttachmentRef } from '#shared/assistant/formats/attachment-ref.ts'
import { readOldConversations } from '#pages/app/assistant/old-conversations.ts'
import { writePicture } from '#service/media/picture.ts'
import { connectSignedIn } from './connection.ts'

const canvasScope: CanvasScope = {
  workspaceId: 'workspace',
  projectId: 'project',
  canvasId: 'canvas',
  workflowScopeKey: 'workflow',
}
const scope = { ...canvasScope, threadId: 'thread' }

/** The assistant of a signed-in user, as it is after each start of the application. */
async function connectAssistant() {
  const { service, settings, session, cloud } = await connectSignedIn()
  const userData = temporaryFolder()
  const rootPath = temporaryFolder()
  // A function, so that the app id is taken from the session at each read of the settings.
  const pool = () => [
    {
      id: 'pool-1',
      capability: 'assistant',
      accessType: 'cloud',
      cloud: { appId: session().appId, modelId: 'tessary-text-writer' },
    },
  ]
  // Makes a new bridge and a new registration over the same two folders. A caller that starts
  // again must first dispose of the assistant before it, or two would work on the same files.
  function start() {
    const { registrar, page } = createTestBridge()
    const assistant = registerAssistant({
      installation: { isPackaged: true },
      registrar,
      cloud,
      generation: {} as never,
      guard: {} as never,
      priceCatalog: createGenerationPriceCatalog(),
      host: { application: { folder: () => userData } } as never,
      settings: {
        readSettingsFromDisk: () =>
          ({ ...settings.readSettingsFromDisk(), model: { pool: { items: pool() } } }) as unknown as DesktopSettings,
      },
      storage: {
        // The same context on each start, so a restarted assistant is told of the same root and
        // canvas as before.
        resolveAssistantOwnedContext: () => ({
          authorityEpoch: 1,
          canvasId: 'canvas',
          identityRevision: 0,
          rootIdentityKey: '1:2:3:4',
          rootPath,
          storageKind: 'project',
          workflowFileName: 'a.kelpflow.json',
        }),
        withGrantedExecutionRoot: async (_event: unknown, owned: object, operation: Function) =>
          operation(owned, { canvasId: 'canvas' }),
      } as never,
    })
    const ask = async <Type extends RuntimeCommandType>(command: RuntimeCommand<Type>) =>
      (await page.request(ASSISTANT_OWN_CHANNELS.runtimeCommand, command)) as RuntimeAnswer<Type>
    // Reads the thread afresh from the assistant. An unreadable thread throws, while an unreadable
    // run comes back as undefined, which a poll can wait out. Only the first run of the projection
    // is returned.
    const read = async () => {
      const answer = await ask({ type: 'read-thread', scope })
      if (!answer.ok || answer.projection.readFailed) throw new Error('The thread could not be read.')
      const { thread, runs = {} } = answer.projection
      const [detail] = Object.values(runs) as (RunDetail | undefined)[]
      const messages = thread?.messages.map(({ role, body }) => `${role}: ${body}`)
      return { messages, activeRunId: thread?.activeRunId, run: detail?.readFailed ? undefined : detail?.projection }
    }
    // `media` is spread last, so that its `attachmentRefs` can replace the empty list.
    const say = (sourceMessageId: string, body: string, media: object = {}) => {
      const safeCanvasSummary = { summary: 'Empty.' }
      return ask({ type: 'submit', scope, sourceMessageId, body, attachmentRefs: [], safeCanvasSummary, ...media })
    }
    return { ...assistant, page, ask, read, say }
  }
  return { service, start }
}

it('answers a message through the page’s own channel, and remembers it after a restart', async () => {
  const { service, start } = await connectAssistant()
  const { page, ask, read, say, dispose } = start()
  await ask({ type: 'open-canvas', canvasScope })
  expect(await page.request(ASSISTANT_CHANNELS.subscribeAssistantRuntime, { canvasScope })).toEqual({ ok: true })
  expect(await page.request(ASSISTANT_CHANNELS.readExecutionModes)).toMatchObject({ offerId: expect.any(String) })

  // Twenty characters in pieces of four make five pieces, and the pauses between them leave time
  // to see the reply while it is still incomplete.
  service.script([{ answer: 'A quiet sea at dawn.', pieceLength: 4, pauseMs: 150 }])
  // Takes 60,000 bytes in UTF-8, since each character needs three. It must reach both the thread
  // and the model uncut.
  const script = '剧'.repeat(20_000)
  expect(await say('m1', script)).toMatchObject({ ok: true, status: 'started' })
  // The words appear while the model still speaks.
  await expect.poll(async () => (await read()).run?.mainPublicReply?.text ?? '').toMatch(/^A q/)
  // The thread lets go of its run when the run is over, so the final state can be read after this.
  await expect.poll(async () => (await read()).activeRunId).toBeNull()
  const { messages, run } = await read()
  // Compared to a boolean, so that a failure does not print 20,000 characters.
  expect(messages?.[0] === `user: ${script}`).toBe(true)
  expect(messages?.slice(1)).toEqual(['assistant: A quiet sea at dawn.'])
  expect(run).toMatchObject({ status: 'succeeded', failure: null, interrupted: false })
  // More than one notice shows that the page was told of progress and not just of the end.
  expect(page.received(ASSISTANT_CHANNELS.onAssistantRuntimeProjection).length).toBeGreaterThan(1)
  expect(JSON.stringify(service.turns()).includes(script)).toBe(true)
  dispose()

  const again = start()
  await again.ask({ type: 'open-canvas', canvasScope })
  expect((await again.read()).messages?.at(-1)).toBe('assistant: A quiet sea at dawn.')
})

it('makes threads of the conversations that earlier versions kept in the canvas file', async () => {
  const { start } = await connectAssistant()
  const { ask } = start()
  const draft = { agentChatMessages: [{ id: 'a', speaker: 'user', body: '画海', createdAt: 5 }] }
  const source = readOldConversations(draft, undefined, canvasScope)!
  await ask({ type: 'open-canvas', canvasScope })
  const threads = [{ title: '旧任务', state: 'active', activeRunId: null }]
  // Imports the same conversation twice. The array must match in length too, so a second import
  // that added a thread again would fail here.
  for (const _time of [1, 2]) {
    const answer = await ask({ type: 'import-legacy', source })
    expect(answer).toMatchObject({ ok: true, status: 'updated', projection: { canvas: { threads } } })
  }
})

it('shows the page the media that its own threads name', async () => {
  const { service, start } = await connectAssistant()
  const { page, ask, read, say } = start()
  await ask({ type: 'open-canvas', canvasScope })
  const picture = await writePicture({ prompt: 'sea', seed: '1', width: 16, height: 16 }, 'png')
  const named = { kind: 'image', label: '海', nodeId: 'node-1', nodeTitle: '海边', createdAt: 1 } as const
  // The reference names the node that `sourceNodeId` names below, and this shared id connects the
  // words of the message with the bytes of the picture.
  const attachmentRef = encodeAssistantAttachmentRef(named)!
  const dataUrl = `data:image/png;base64,${picture.toString('base64')}`
  const referenceAssets = [{ sourceNodeId: 'node-1', type: 'image', dataUrl }]
  service.script([{ answer: 'The sea.' }])
  await say('m1', 'What is it?', { attachmentRefs: [attachmentRef], referenceAssets })
  // The run's activity is needed further down, so the run has to be over first.
  await expect.poll(async () => (await read()).run?.status).toBe('succeeded')

  const see = (request: object) => page.request(ASSISTANT_CHANNELS.readHistoryMedia, { scope, ...request } as never)
  const shown = { ok: true, type: 'image', mimeType: 'image/png', label: '海边', bytes: new Uint8Array(picture) }
  const message = { messageId: 'm1', attachmentRef }
  expect(await see(message)).toMatchObject({ ...shown, source: 'original-message' })
  const { run } = await read()
  // The same picture can also be reached through the run that looked at it, with its activity in
  // place of the message.
  const [activity] = run!.activityReferences!
  const { runId } = run as never
  expect(await see({ runId, activityRef: activity!.id })).toMatchObject({ ...shown, source: 'original-activity' })

  const refused = { ok: false, reason: 'unavailable' }
  // Both requests are valid and start together: the first is served and the second is refused.
  // Asked one after the other, as above, each succeeds.
  expect(await Promise.all([see(message), see(message)])).toEqual([expect.objectContaining(shown), refused])
  const elsewhere = { ...scope, canvasId: 'another' }
  // The same message under another canvas gives nothing, although its id and reference are right.
  expect(await see({ ...message, scope: elsewhere })).toEqual(refused)
  expect(await see({ ...message, messageId: 'm2' })).toEqual(refused)
  // An extra field is enough for a refusal, even beside a message that would be served without it.
  expect(await see({ ...message, path: '/etc/passwd' })).toEqual(refused)
})
