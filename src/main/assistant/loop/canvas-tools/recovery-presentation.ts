import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { type RecoveredResult, validRecoveryId } from '../../records/presentation/recovered-focus.ts'
import type { CanvasBroker } from './broker.ts'

export interface RecoveredNodes extends RecoveredResult {
  readonly targetNodeIds: readonly string[]
  /** As it was when the recovery began: whoever has worked on the canvas since is left alone. */
  readonly revision: number | null
}

/** Shows the user what a recovery that he asked for has brought. It decides nothing, and may fail. */
export function createRecoveryPresentation(broker: Pick<CanvasBroker, 'request'>) {
  return Object.freeze({
    async capture(source: ToolSource, signal?: AbortSignal): Promise<number | null> {
      const { userInteractionRevision: revision } = await broker.request(source, 'focus-state', undefined, signal)
      return Number.isSafeInteger(revision) && revision >= 0 ? revision : null
    },
    async present(source: ToolSource, recovered: RecoveredNodes, signal?: AbortSignal): Promise<void> {
      const { revision, targetNodeIds, ...result } = recovered
      const { recoveryId } = result
      if (revision === null || signal?.aborted || !validRecoveryId(recoveryId)) return
      const cue = {
        cueId: `recovered-${source.sourceDigest}:${recoveryId}`,
        targetNodeIds,
        userInteractionRevision: revision,
        presentation: 'inspect',
        centerTargets: true,
      } as const
      await broker.request(source, 'focus', cue, signal, result)
    },
  })
}
