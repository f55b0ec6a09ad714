/*
 * Asks the service what it holds of the run's media and appends the answer to the stored evidence
 * when it is news. One pass reads evidence, turns and session together, lets the reader build on
 * the stored snapshot, then compares and writes through the run cursor. A failure at any step ends
 * the pass without a word, and `notify` is the sole sign of success.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { withTimeLimit } from '#shared/kit/waiting.ts'
import type { ModelSessionMethods, TurnRecordMethods } from '../../records/harness/run-methods.ts'
import { withRunCursor } from '../kernel/journal-port.ts'
import type { MediaEvidenceMethods } from '../../records/harness/media-methods.ts'
import { createMediaEvidenceReader, type MediaSelection } from './evidence-reader.ts'

const READ_MS = 1_000

export type EvidenceRunStore = MediaEvidenceMethods &
  Pick<ModelSessionMethods, 'readHarnessModelSession'> &
  Pick<TurnRecordMethods, 'readHarnessModelTurns'>

export interface MediaEvidenceOwner {
  /** Never fails, and never leads to a request that costs anything. */
  readonly observe: (signal?: AbortSignal) => Promise<void>
}

/** Keeps what the service says of the media that the model was shown. */
export function createMediaEvidenceOwner({
  runtimeStore,
  scope: given,
  selection,
  clock = Date.now,
  notify = () => {},
}: {
  readonly runtimeStore: { readonly runStore: EvidenceRunStore }
  readonly scope: RunScope
  readonly selection: MediaSelection
  readonly clock?: () => number
  readonly notify?: () => void
}): MediaEvidenceOwner {
  const { runStore } = runtimeStore
  const scope = runScope(given)
  const reader = createMediaEvidenceReader(selection)
  // The pass under way. A caller that comes meanwhile gets this same promise, and its own signal
  // plays no part.
  let observing: Promise<void> | undefined

  async function observe(signal?: AbortSignal): Promise<void> {
    const [{ state: held }, { state: records }, { state: session }] = await Promise.all([
      runStore.readHarnessMediaEvidence({ scope }),
      runStore.readHarnessModelTurns({ scope }),
      runStore.readHarnessModelSession({ scope }),
    ])
    const { ack, turns } = session
    // Nothing is asked before the task is acknowledged, a recorded request carried a reference
    // asset and at least one turn was acknowledged.
    const hasShown = records.turns.some(({ request }) => request.input.referenceAssets.length > 0)
    if (!ack || !hasShown || !Object.values(turns).some((turn) => turn.ack)) return
    const { taskId } = ack
    const snapshot = await withTimeLimit(READ_MS, signal, (bounded) =>
      reader.taskSnapshot({ taskId, previous: held.snapshot, records, session, signal: bounded }),
    )
    const snapshotJson = canonicalJson(snapshot)
    const isNews = await withRunCursor(async () => {
      // Read again here because the evidence may have changed during the remote read; the append
      // must expect the version that this comparison saw.
      const { state } = await runStore.readHarnessMediaEvidence({ scope })
      if (state.snapshot && canonicalJson(state.snapshot) === snapshotJson) return false
      const event = { scope, expectedVersion: state.version, snapshotJson, now: clock() }
      await runStore.appendHarnessMediaEvidence(event)
      return true
    })
    if (isNews) notify()
  }

  return Object.freeze<MediaEvidenceOwner>({
    // The reset runs after success and failure alike, so the next call starts a new pass.
    observe: (signal) =>
      (observing ??= observe(signal)
        .catch(() => {})
        .finally(() => {
          observing = undefined
        })),
  })
}
