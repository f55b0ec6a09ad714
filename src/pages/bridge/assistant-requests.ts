/*
 * Carries the assistant's runtime commands and chats to the main process, where plain forwarding
 * is not enough. A runtime command is read first and gets the grant only when it names reference
 * assets; a chat is tied to the caller's abort signal, so that stopping it sends a cancel message
 * of its own. Both go through methods built here from the same transport and the shared secrets.
 */
import { ASSISTANT_OWN_CHANNELS, type AssistantMethods } from '#shared/bridge/assistant.ts'
import type { RuntimeAnswer, RuntimeCommand, RuntimeCommandType } from '#shared/bridge/assistant-runtime.ts'
import { createRuntimeCommandReader } from '#shared/bridge/runtime-command-reader.ts'
import type { PageTransport } from '#shared/bridge/transport.ts'
import { asList, asRecord } from '#shared/kit/values.ts'
import { channelMethods, type BridgeSecrets } from './channel-methods.ts'

/** A bad command fails here and is never sent. */
const assistantRuntimeCommandRequest = createRuntimeCommandReader('ASSISTANT_RUNTIME_PRELOAD_REQUEST_INVALID')

export function assistantMethods(transport: PageTransport, secrets: Readonly<BridgeSecrets>): AssistantMethods {
  const main = channelMethods(ASSISTANT_OWN_CHANNELS, transport, secrets)
  return {
    async assistantRuntimeCommand<Type extends RuntimeCommandType>(given: RuntimeCommand<Type>) {
      const command = assistantRuntimeCommandRequest(given)
      const needsGrant = asList(asRecord(command)['referenceAssets']).length > 0
      // Spread after the command below, so the bridge's grant replaces a rootGrantId that came
      // with it. Without reference assets nothing is added.
      const grant = needsGrant ? { rootGrantId: secrets.grantId } : {}
      return main.runtimeCommand({ ...command, ...grant } as RuntimeCommand) as Promise<RuntimeAnswer<Type>>
    },

    async runAgentChat(request, { signal } = {}) {
      // A signal that has already fired does not call listeners added later, so this case has to
      // be caught before the chat is sent.
      if (signal?.aborted) return { ok: false, error: '请求已停止。' }
      const { requestId, streamScope } = request
      // The chat's own answer tells the page how it ended, so a failed cancel adds nothing.
      const cancel = (): void => void main.cancelAgentChat({ requestId, streamScope }).catch(() => {})
      signal?.addEventListener('abort', cancel, { once: true })
      try {
        // The await matters: without it the finally block would remove the listener at once, while
        // the chat still runs.
        return await main.agentChat(request)
      } finally {
        signal?.removeEventListener('abort', cancel)
      }
    },
  }
}
