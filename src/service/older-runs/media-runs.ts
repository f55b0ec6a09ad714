/*
 * Makes the dialect for video runs, passing quotes, error codes and statuses on as the bookkeeping
 * gives them. A plan finds the offer, checks the body against it and returns the charge with the
 * order for the clip.
 */
import { digest, PROTOCOL } from '#shared/models/protocols/run-v1/core.ts'
import { prepareRequest, QUOTE_HEADER, ROOT, type VideoRunInput } from '#shared/models/protocols/run-v1/request.ts'
import { mediaRunCapability } from '../catalog/older-capabilities.ts'
import { checked } from '../generation-runs/refusals.ts'
import { exactVideoSize } from '../media/sizes.ts'
import { type Dialect, findOffer, priced } from './dialect.ts'

const kindFields = { mediaKind: 'video' }

export const MEDIA_RUNS: Dialect = {
  name: PROTOCOL,
  root: ROOT,
  quoteHeader: QUOTE_HEADER,
  digest,
  kindFields,
  codeOf: (code) => code,
  quoteOf: ({ quote }) => quote,
  statusChanges: () => ({}),
  // The kind fields are part of what is digested, so changing them changes the result digests too.
  resultDigest: (taskId, assets) => digest('result', { taskId, ...kindFields, assets }),

  plan(_accountId, body, seed) {
    const { model, spec, capability, selection } = findOffer(body, mediaRunCapability)
    const input = checked(() => prepareRequest(body, selection), body).body.input as VideoRunInput
    const { prompt, durationSeconds: seconds, audioEnabled: withSound } = input
    // The same duration goes into the price and the order, so the length charged is the length
    // made.
    return {
      ...priced(model, spec, prompt, seconds),
      order: { kind: 'video', ...exactVideoSize(input.aspectRatio, spec.side!), prompt, seed, seconds, withSound },
      limits: capability.limits,
      retention: capability.retention,
      outputKind: 'video',
      outputRole: 'main',
    }
  },
}
