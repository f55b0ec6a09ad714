import { digest } from '#shared/kit/canonical-json.ts'
import type { CompletedTurn } from './wire-records.ts'

/** The two digests that both sides of the wire compute over the same records. */
function digestsOf(version: 'v1' | 'v2') {
  return Object.freeze({
    /** Binds an admission to the body that it measured. */
    requestDigest: (body: unknown): string =>
      digest(`tessary.model-turn-input-${version}.request-digest.v1`, { scope: 'model-turn', body }),
    /** Binds a turn's terminal event and status to its result. */
    completionDigest: ({
      taskId,
      turnId,
      completion,
    }: Pick<CompletedTurn, 'taskId' | 'turnId' | 'completion'>): string =>
      digest(`tessary.model-turn-${version}.completion-digest.v1`, { taskId, turnId, completion }),
  })
}

export const v1Digests = digestsOf('v1')
export const v2Digests = digestsOf('v2')
