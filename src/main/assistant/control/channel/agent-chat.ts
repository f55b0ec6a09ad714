/*
 * Answers a single question from a page with the model and lets that page stop it. A chat first
 * binds the canvas it claims, then fills gaps in the request from the settings, begins a stream,
 * and runs the model, inside the granted folder if media came along. The chat and cancel handlers
 * share one stream registry, through which a cancel reaches the signal that the model call was
 * given.
 */
import { ASSISTANT_OWN_CHANNELS } from '#shared/bridge/assistant.ts'
import type { Result } from '#shared/bridge/channel.ts'
import { canUseLocalApi } from '#shared/models/cloud/cloud-settings.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { createDisposalStore, type Release } from '#shared/kit/disposal.ts'
import { canvasScope } from '#shared/kit/runtime-scopes.ts'
import { asList, asRecord, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { OwnedRuntimeRouter } from '../../store/router-types.ts'
import { createAssistantThreadStreamRegistry } from '../streams/chat-streams.ts'
import type { ReferenceStorage } from './command-binding.ts'

/** One answer of the model that the settings name for the assistant. */
export type RunAgentChat = (
  modelSettings: UnknownRecord,
  request: UnknownRecord,
  assistantId: string,
  cloud: DesktopSettings['cloud'],
  options: { readonly localApiEnabled: boolean; readonly signal: AbortSignal },
  onEnvelope: (envelope: unknown) => void,
) => Promise<Result>

export interface AgentChatNeeds {
  readonly registrar: Pick<Registrar, 'handle'>
  readonly runtimeStore: Partial<Pick<OwnedRuntimeRouter, 'bind'>>
  readonly canvasStorageRuntime: ReferenceStorage
  readonly readSettingsFromDisk: () => DesktopSettings
  readonly runAgentChat: RunAgentChat
}

/** The chat must belong to the canvas that the page shows. */
export async function bindClaimedScope(
  { bind }: AgentChatNeeds['runtimeStore'],
  event: PageEvent,
  scope: unknown,
): Promise<void> {
  // A chat that claims no scope, or a store without bind, goes on unbound.
  if (scope === undefined || !bind) return
  const { workspaceId, projectId, canvasId, workflowScopeKey, workflowId } = asRecord(scope)
  // An empty workflowId is left out as a key instead of being passed on as a blank value.
  const canvas = { workspaceId, projectId, canvasId, workflowScopeKey, ...(workflowId ? { workflowId } : {}) }
  await bind(event, canvasScope(canvas))
}

/** A single question to the model, whose answer streams back to the page. */
export function registerAssistantThreadChatIpc(needs: AgentChatNeeds): { readonly dispose: Release } {
  const { registrar, runtimeStore, canvasStorageRuntime, readSettingsFromDisk, runAgentChat } = needs
  const streams = createAssistantThreadStreamRegistry()
  const disposals = createDisposalStore()

  async function chat(event: PageEvent, given: unknown): Promise<Result> {
    const { requestId, streamScope, modelSettings, assistantId, coreAssistant } = asRecord(given)
    await bindClaimedScope(runtimeStore, event, streamScope)
    // Read anew for each chat, so changed settings count from the next question on.
    const settings = readSettingsFromDisk()
    const { cloud } = settings
    const request: UnknownRecord = {
      ...asRecord(given),
      coreAssistant: isRecord(coreAssistant) ? coreAssistant : settings.coreAssistant,
    }
    // Stays outside the try: when begin throws because the same request is already running, the
    // finally must not be reached for a stream that this call does not own.
    const stream = streams.begin(event, { requestId, streamScope })
    // Whether the local API may be used follows from the stored cloud settings, whatever the
    // page's request says.
    const options = { localApiEnabled: canUseLocalApi(cloud), signal: stream.signal }
    // Takes the request as a parameter because with media the storage passes in its own version.
    // Model settings and assistant id come from the page if they have the right type, otherwise
    // from the settings.
    const run = (owned: UnknownRecord) =>
      runAgentChat(
        isRecord(modelSettings) ? modelSettings : { ...settings.model },
        owned,
        typeof assistantId === 'string' ? assistantId : settings.assistantId,
        cloud,
        options,
        stream.emit,
      )
    try {
      const hasMedia = asList(request.referenceAssets).length > 0
      // The await matters: returning the bare promise would run the finally, and so finish the
      // stream, before the model had answered.
      if (!hasMedia) return await run(request)
      // A refusal of the storage has the form of an answer.
      return (await canvasStorageRuntime.withGrantedExecutionRoot(event, request, run)) as Result
    } finally {
      stream.finish()
    }
  }

  // Both handlers go into one store, so the returned dispose takes them away together.
  disposals.add(registrar.handle(ASSISTANT_OWN_CHANNELS.agentChat, chat))
  disposals.add(
    registrar.handle(ASSISTANT_OWN_CHANNELS.cancelAgentChat, (event, identity): Result => {
      const { requestId, streamScope } = asRecord(identity)
      // The scope has to be the one that the chat began with, as well as the id. A cancel reports
      // just whether a stream was found; the chat's own request still settles by itself.
      const isStopped = streams.cancel(event, { requestId, streamScope })
      return isStopped ? { ok: true } : { ok: false, error: '请求已经结束。' }
    }),
  )
  return Object.freeze({ dispose: disposals.dispose })
}
