/*
 * Registers the handler that answers a page asking about its own canvas change. The request is
 * cleaned, its tool call is looked up and matched, and the saved file is read. Lookup and reading
 * are each done twice, in the order lookup, read, lookup, read, and an answer goes out only when
 * both pairs agree. A refusal and an error look alike to the page: both are null.
 */
import {
  cleanAssistantCanvasMutationPlanReadbackRequestV2,
  cleanAssistantCanvasMutationReadbackRequestV2,
  type MutationPlanReadbackRequest,
} from '#shared/assistant/formats/mutation-readback.ts'
import { ASSISTANT_CHANNELS } from '#shared/bridge/assistant.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { OwnedRuntimeRouter } from '../../store/router-types.ts'
import { canvasScopeOf } from '../../store/thread-of-run.ts'
import type { ChangeReadbacks } from './change-readback.ts'

/** A tool call of a cloud run as its records hold it. */
export interface ToolOwner {
  readonly status: string
  readonly plan: unknown
  readonly grant: {
    readonly scope: RunScope
    readonly actionId: string
    readonly executionKey: string
    readonly intentDigest: string
    readonly actionGrantDigest: string
  }
  readonly claim: { readonly state: string; readonly actionGrantDigest: string; readonly claimId: string }
}

export interface ReadbackChannelNeeds {
  readonly registrar: Pick<Registrar, 'handle'>
  readonly router: Pick<OwnedRuntimeRouter, 'hasSenderBinding' | 'inspectBinding'>
  readonly readbacks: ChangeReadbacks
  /** Null without a call of exactly this identity, and for a plan that its run could not have made. */
  readonly findToolOwner: (call: MutationPlanReadbackRequest) => Promise<ToolOwner | null>
}

/**
 * Compares canonical text, so the order of keys does not matter. Null and undefined count as
 * equal.
 */
const same = (a: unknown, b: unknown): boolean => canonicalJson(a ?? null) === canonicalJson(b ?? null)

/**
 * A call that is already `reported` is still answered, but its claim must be `claimed` in either
 * case. The grant digest is checked against both grant and claim, so a claim made under another
 * grant does not pass.
 */
function isClaimedFor({ claim, grant, status }: ToolOwner, request: MutationPlanReadbackRequest): boolean {
  const { actionGrantDigest, actionRef, executionKey, intentDigest, scope } = request
  return (
    ['claimed', 'reported'].includes(status) &&
    same(grant.scope, scope) &&
    grant.actionId === actionRef &&
    grant.executionKey === executionKey &&
    grant.intentDigest === intentDigest &&
    grant.actionGrantDigest === actionGrantDigest &&
    claim.state === 'claimed' &&
    claim.actionGrantDigest === actionGrantDigest &&
    claim.claimId !== ''
  )
}

/** Tells a page what the saved file holds of a change that it made, as long as the call is still the page's. */
export function registerAssistantCanvasMutationReadbackIpcV2({
  findToolOwner,
  readbacks,
  registrar,
  router,
}: ReadbackChannelNeeds) {
  return registrar.handle(ASSISTANT_CHANNELS.readPersistedAssistantCanvasMutationV2, async (event, value) => {
    const { frame, sender } = event
    async function read(): Promise<UnknownRecord | null> {
      // The mere presence of an own `nodeIdentity` key decides, whatever its value. The same flag
      // picks the cleaner here and the reader in `readSaved`, and the two choices must stay
      // paired.
      const isCreation = isRecord(value) && Object.hasOwn(value, 'nodeIdentity')
      const request = isCreation
        ? cleanAssistantCanvasMutationReadbackRequestV2(value)
        : cleanAssistantCanvasMutationPlanReadbackRequestV2(value)
      const canvas = canvasScopeOf(request.scope)
      // Taken once, before the first lookup. Both passes ask for this epoch and not for the latest
      // one, so the page has to hold the same binding throughout. Without a binding it is
      // undefined and no call counts as current.
      const epoch = router.inspectBinding(canvas)?.authorityEpoch
      async function findClaimed(): Promise<ToolOwner | null> {
        const owner = await findToolOwner(request)
        // Worked out after the await, so it describes the page as it is once the records have
        // arrived, not as it was when it asked.
        const isCurrent =
          epoch !== undefined && sender.mainFrame() === frame && router.hasSenderBinding(sender, canvas, epoch)
        return owner && isCurrent && isClaimedFor(owner, request) ? owner : null
      }
      const readSaved = ({ plan }: ToolOwner) =>
        isCreation
          ? readbacks.readPersistedAssistantCanvasMutationV2(event, request, plan)
          : readbacks.readPersistedAssistantCanvasMutationPlanV2(event, request, plan)

      const owner = await findClaimed()
      const first = owner && readSaved(owner)
      // If the second lookup gives null, `same` compares null with a record and fails, so a call
      // lost in the meantime ends here.
      if (!first || !same(await findClaimed(), owner)) return null
      // Read again with no wait before the answer: the file may have changed while the records were looked up.
      const last = readSaved(owner)
      return same(last, first) ? { ...last } : null
    }
    // `read` is async, so even a synchronous throw inside it arrives here as a rejection.
    return read().catch(() => null)
  })
}
