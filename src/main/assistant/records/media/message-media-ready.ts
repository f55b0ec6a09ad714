/*
 * Throws unless a run's media preparation is ready and its intent carries the run digest and
 * budget offer id of the current state; runs whose registry revision does not use preparation pass
 * unchecked, and stored sources are not examined.
 */
import { codedError } from '#shared/kit/errors.ts'
import { harnessUsesMessageMediaPreparation } from '../registry/revisions.ts'
import type { DerivedRunState } from '../runs/types.ts'

/** No turn starts before the media of the user's message are in place. */
export function assertReady({ record, modelSession, mainMessageMediaPreparation }: DerivedRunState): void {
  const offer = modelSession?.budgetOffer
  if (!harnessUsesMessageMediaPreparation(offer?.registryRevision)) return
  const { phase, intent } = mainMessageMediaPreparation ?? {}
  if (phase === 'ready' && intent?.budgetOfferId === offer?.confirmationId && intent?.runDigest === record.runDigest) {
    return
  }
  throw codedError('HARNESS_MESSAGE_MEDIA_PREPARATION_NOT_READY', 'Original message media preparation is unconfirmed')
}
