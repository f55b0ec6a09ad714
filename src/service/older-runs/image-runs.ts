/*
 * Makes the dialect for one image run protocol on top of the bookkeeping of protocol v2. A plan
 * finds the offer, checks the body against it and returns the charge together with an order for a
 * single PNG. On the way out, price fields and error codes are renamed and quotes get a digest of
 * their own.
 */
import { createImageContract } from '#shared/models/protocols/image-run/contract.ts'
import type { ImageRunProtocol } from '#shared/models/protocols/image-run/core.ts'
import type { QuoteTerms } from '#shared/models/protocols/run-v2/replies.ts'
import { imageRunCapability } from '../catalog/older-capabilities.ts'
import { checked } from '../generation-runs/refusals.ts'
import { pictureSize } from '../media/sizes.ts'
import { type Dialect, findOffer, priced } from './dialect.ts'

type Amounts = Pick<QuoteTerms, 'currency' | 'chargeMode' | 'publicChargeLimitPoints' | 'userChargeLimitPoints'>

/** Every price is exact here, so the limits are the amounts. */
function fixedPrice({ currency, chargeMode, publicChargeLimitPoints, userChargeLimitPoints }: Amounts) {
  return { currency, chargeMode, publicSalePoints: publicChargeLimitPoints, userChargePoints: userChargeLimitPoints }
}

export function imageRuns(protocol: ImageRunProtocol): Dialect {
  const { path, quoteHeader, digest, prepareRequest } = createImageContract(protocol)
  return {
    name: protocol,
    root: path,
    quoteHeader,
    digest,
    kindFields: {},
    // Only a leading prefix is replaced: GENERATION_CAPABILITY_STALE becomes
    // IMAGE_CAPABILITY_STALE, and a code without the prefix stays as it is.
    codeOf: (code) => code.replace(/^GENERATION_/, 'IMAGE_'),
    resultDigest: (taskId, assets) => digest('result', { taskId, assets }),

    quoteOf({ requestDigest, quote: terms }) {
      const { id, expiresAt, pricingRevision, billingMode, quoteKind, maxCreateRequests, maxPollRequests } = terms
      const quote = {
        id,
        expiresAt,
        pricingRevision,
        billingMode,
        quoteKind,
        maxCreateRequests,
        maxPollRequests,
        ...fixedPrice(terms),
      }
      // The digest is taken before it joins the quote, and it binds the quote to its request.
      // Adding or renaming a quote field therefore changes the digest.
      return { ...quote, quoteDigest: digest('quote', { requestDigest, quote }) }
    },

    statusChanges: ({ billing }) => ({
      observedAt: undefined,
      billing: { ...fixedPrice(billing), maxUserChargePoints: billing.maxUserChargePoints, state: billing.state },
    }),

    plan(_accountId, body, seed) {
      // Refuses an unknown model or spec, or an outdated capability revision, before the rest of
      // the body is checked.
      const { model, spec, capability, selection } = findOffer(body, (offered) => imageRunCapability(offered, protocol))
      const prepared = checked(
        () => prepareRequest(body, { ...selection, aspectRatios: spec.supportedAspectRatios }),
        body,
      )
      const { prompt, aspectRatio } = prepared.body.input
      return {
        ...priced(model, spec, prompt),
        order: { kind: 'image', ...pictureSize(aspectRatio, spec.side!), prompt, seed, format: 'png', count: 1 },
        limits: capability.limits,
        retention: capability.retention,
        outputKind: 'image',
        outputRole: 'main',
      }
    },
  }
}
