import { ASSISTANT_OWN_CHANNELS, type AssistantMethods } from '#shared/bridge/assistant.ts'
import type { PageTransport } from '#shared/bridge/transport.ts'
import { asList } from '#shared/kit/values.ts'
import { channelMethods, type BridgeSecrets } from './channel-methods.ts'

export function assistantMethods(transport: PageTransport, secrets: Readonly<BridgeSecrets>): AssistantMethods {
  const main = channelMethods(ASSISTANT_OWN_CHANNELS, transport, secrets)
  return {
    assistantRuntimeCommand(command) {
      const needsGrant = asList(command['referenceAssets']).length > 0
      return main.runtimeCommand(needsGrant ? { ...command, rootGrantId: secrets.grantId } : command)
    },

    async runAgentChat(request, { signal } = {}) {
      if (signal?.aborted) return { ok: false, error: '请求已停止。' }
      const { requestId, streamScope } = request
      // The chat's own answer tells the page how it ended, so a failed cancel adds nothing.
      const cancel = (): void => void main.cancelAgentChat({ requestId, streamScope }).catch(() => {})
      signal?.addEventListener('abort', cancel, { once: true })
      try {
        return await main.agentChat(request)
      } finally {
        signal?.removeEventListener('abort', cancel)
      }
    },
  }
}
