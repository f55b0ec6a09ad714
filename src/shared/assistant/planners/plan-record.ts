import { freezeDeep } from '#shared/canvas/scene/freeze.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { copyPlainData } from '#shared/kit/plain-copy.ts'
import { refuseBare } from '#shared/kit/records.ts'

const BOUNDS = { maxValues: 5_000_000, maxDepth: 128, maxKeys: 100_000, maxItems: 100_000, asSaved: true }
const fail = refuseBare('CANVAS_PLAN_INVALID')

/** A ready plan. Its digest covers two whole drafts, so it is worked out when somebody asks for it. */
export function sealPlanRecord<const Body extends object>(
  domain: string,
  body: Body,
): Body & { readonly status: 'ready'; readonly planDigest: string } {
  const facts = freezeDeep(body)
  let planDigest: string | undefined
  return Object.freeze({
    status: 'ready',
    ...facts,
    get planDigest() {
      return (planDigest ??= digest(domain, copyPlainData(facts, BOUNDS, fail)))
    },
  })
}
