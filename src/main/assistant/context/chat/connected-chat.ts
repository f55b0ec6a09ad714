/*
 * Binds the shared chat turn to the account's cloud. It builds one pair of run functions, one for
 * a whole answer and one that streams, and returns a function that performs a turn with them. Each
 * turn renews the session, reads the settings from disk and hands both the runs and those settings
 * to runAgentChat. The cloud settings that the caller passes in stay unused, because they may date
 * from before the renewal.
 */
import type { Cloud } from '#main/account/cloud/register.ts'
import type { SettingsStore } from '#main/account/settings/store-interface.ts'
import type { CloudRuntime } from '#main/generation/runs/task/register.ts'
import type { Result } from '#shared/bridge/channel.ts'
import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import type { ResolvedModelConfig } from '#shared/models/cloud/model-pool-types.ts'
import { asText, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { type AgentChat, runAgentChat } from './agent-chat.ts'
import type { AnswerEnvelope, ChatRuns } from './answer-delivery.ts'
import { normalizeAssistantId } from './chat-prompt.ts'
import type { AgentRunCoordinator } from './chat-route.ts'

export interface ConnectedChatNeeds {
  readonly cloud: Pick<Cloud, 'renewExpiredSession'>
  readonly runtime: Pick<CloudRuntime, 'runCloudRuntime' | 'runCloudRuntimeStream'>
  readonly settings: Pick<SettingsStore, 'readSettingsFromDisk'>
  /** Only the tasks of the assistant have it. */
  readonly providerProcessStream?: AgentRunCoordinator
}

/**
 * Config is spread first, so the pool item's id wins over an id that config might carry itself.
 */
const itemOf = ({ poolItemId, ...config }: ResolvedModelConfig) => withoutAbsent({ ...config, id: poolItemId })

/** A turn with the assistant's model, over the account's own text runs or, for a task, a run of the service. */
export function createConnectedChat({ cloud, providerProcessStream, runtime, settings }: ConnectedChatNeeds) {
  const runs: ChatRuns = {
    run: async ({ cloudSettings, config, runtimeRequest, signal }) => ({
      ...(await runtime.runCloudRuntime(cloudSettings, itemOf(config), runtimeRequest, withoutAbsent({ signal }))),
    }),
    stream: async ({ cloudSettings, config, runtimeRequest, signal }, onDelta) => ({
      ...(await runtime.runCloudRuntimeStream(
        cloudSettings,
        itemOf(config),
        runtimeRequest,
        onDelta,
        withoutAbsent({ signal }),
      )),
    }),
  }
  return async (
    modelSettings: unknown,
    request: UnknownRecord,
    assistantId: string,
    _cloud: CloudSettings,
    options: NonNullable<AgentChat['options']>,
    onEnvelope: (envelope: AnswerEnvelope) => void,
  ): Promise<Result> => {
    // A run is never repeated after a refused token, so it is renewed before, and the new one is read.
    await cloud.renewExpiredSession()
    const { cloud: cloudSettings } = settings.readSettingsFromDisk()
    // An id that normalizes to nothing is left out of the input altogether instead of being passed
    // on as an empty value.
    const known = normalizeAssistantId(assistantId)
    const answer = await runAgentChat(
      { runs, ...(providerProcessStream && { providerProcessStream }) },
      { modelSettings, cloudSettings, request, options, onEnvelope, ...(known && { assistantId: known }) },
    )
    // The literal ok in each branch narrows the answer to a Result. A failure keeps its other
    // fields, and its error goes through asText because its type is not known here.
    return answer.ok ? { ...answer, ok: true } : { ...answer, ok: false, error: asText(answer.error) }
  }
}
