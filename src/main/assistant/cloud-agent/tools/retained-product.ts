/*
 * Takes tool requests, checks that they name an accepted call of a retained tool, and has the
 * store carry them out and seal the outcome. Both operations clean the request first and read the
 * tool's name from the run. execute throws a coded error or passes on the failure and returns a
 * reference to the outcome, not the outcome itself. canResumeExecuting answers only yes or no, and
 * may prepare a call that is not yet sealed.
 */
import { snapshotExact } from '#shared/kit/canonical-json.ts'
import { isOneOf, pickMembers } from '#shared/kit/values.ts'
import {
  type AcceptedToolIdentity,
  cleanAssistantProviderAcceptedToolIdentityV2,
} from '../../records/tools/accepted-identity.ts'
import type { RunLease } from '../../store/types.ts'
import { NAMES, type RetainedTool } from '../records/retained/contract.ts'
import { IDENTITY_FIELDS } from '../records/retained/outcome.ts'
import { createAssistantProviderRetainedToolsOwnerV2, type RetainedToolsStore } from '../records/retained/owner.ts'
import type { RetainedStore } from '../records/retained/store.ts'
import { readAssistantProviderAcceptedDispatchV2 } from './accepted-tool-name.ts'

export const TOOL_REQUEST = 'assistant-provider-tool-request-v2'
const RESULT_REFERENCE = 'assistant-provider-retained-result-reference-v2'

/**
 * The list serves twice: it is checked at run time and gives the store type its members. A name
 * added here is therefore also demanded of each store.
 */
const PROCESS_OPERATIONS = [
  'recordToolRetainedOutcomeV2',
  'readToolRetainedOutcomeV2',
  'recordToolRetainedReceiptV2',
  'readToolRetainedResultV2',
] as const
const THREAD_OPERATIONS = [
  'suggestThreadTitle',
  'readTitleSuggestionCommit',
  'appendPresentationArtifact',
  'readPresentationArtifactCommit',
] as const

export interface RetainedProductStore extends RetainedToolsStore {
  readonly providerProcessRuns: RetainedToolsStore['providerProcessRuns'] &
    Pick<RetainedStore, (typeof PROCESS_OPERATIONS)[number]>
  readonly withProviderLocalToolExecutionLease: RunLease
}

const fail = (reason: 'INVALID' | 'WRONG_TOOL' | 'CANCELLED' | 'UNAVAILABLE'): never => {
  throw new Error(`ASSISTANT_PROVIDER_RETAINED_PRODUCT_V2_${reason}`)
}

/**
 * A missing owner offers nothing and gives false instead of an error.
 */
const offers = (owner: object | undefined, operations: readonly string[]): boolean =>
  operations.every((name) => typeof (owner as Readonly<Record<string, unknown>> | undefined)?.[name] === 'function')

export const hasAssistantProviderRetainedToolsProductPortsV2 = (
  runtimeStore: object,
): runtimeStore is RetainedProductStore => {
  const { providerProcessRuns, threadStore } = runtimeStore as Partial<RetainedProductStore>
  return offers(providerProcessRuns, PROCESS_OPERATIONS) && offers(threadStore, THREAD_OPERATIONS)
}

function cleanRequest(request: unknown): AcceptedToolIdentity {
  // The request must consist of the protocol and the identity fields. The protocol is then split
  // off, since the identity is cleaned without it.
  const { protocol, ...identity } = snapshotExact(request, ['protocol', ...IDENTITY_FIELDS])
  if (protocol !== TOOL_REQUEST) fail('INVALID')
  return cleanAssistantProviderAcceptedToolIdentityV2(identity)
}

/** Carries out the calls that need no page, each of them once. */
export function createAssistantProviderRetainedToolsProductV2(options: {
  readonly runtimeStore: object
  readonly clock?: () => number
}) {
  const { clock = Date.now, runtimeStore } = options
  // Stops the creation, so a product that exists has found all the listed operations.
  if (!hasAssistantProviderRetainedToolsProductPortsV2(runtimeStore)) return fail('UNAVAILABLE')
  const { providerProcessRuns, runStore } = runtimeStore

  async function readToolName(identity: AcceptedToolIdentity): Promise<RetainedTool> {
    const name = await readAssistantProviderAcceptedDispatchV2(runtimeStore as RetainedProductStore, identity)
    // A name the run accepted can still belong to another family of tools, which this product does
    // not carry out.
    return isOneOf(name, NAMES) ? name : fail('WRONG_TOOL')
  }

  return Object.freeze({
    /** Answers where the sealed answer is found. */
    async execute(request: unknown, hooks: { readonly signal?: AbortSignal } = {}) {
      const identity = cleanRequest(request)
      // The name is not needed below; the call is made for its refusals, before anything is
      // recorded.
      await readToolName(identity)
      // The signal is looked at once, directly before the write. An abort after this point does
      // not hold the recording back.
      if (hooks.signal?.aborted) fail('CANCELLED')
      const input = { ...identity, now: clock() }
      const { reference } = await providerProcessRuns.recordToolRetainedOutcomeV2(input, { runtimeStore })
      // Picks the identity and the digest of the outcome, so other members of the stored reference
      // do not reach the caller.
      return Object.freeze({
        protocol: RESULT_REFERENCE,
        ...pickMembers(reference, [...IDENTITY_FIELDS, 'outcomeDigest']),
      })
    },

    async canResumeExecuting(request: unknown): Promise<boolean> {
      try {
        const identity = cleanRequest(request)
        const run = await runStore.getRun({ scope: identity.scope })
        // Comes before the tool is looked up: an ended or stopping run is not resumed, even if its
        // outcome is sealed.
        if (!run || run.terminal || run.stopIntent) return false
        const toolName = await readToolName(identity)
        const { status } = await providerProcessRuns.readToolRetainedOutcomeV2(identity)
        // A sealed outcome needs no work. Otherwise the preparation is tried, and only its success
        // counts; what it returns is not used.
        if (status !== 'sealed') {
          await createAssistantProviderRetainedToolsOwnerV2(runtimeStore, clock).prepare(identity, toolName)
        }
        return true
      } catch {
        // An invalid request, a wrong tool and a failing store all end here, so false does not
        // tell which of them it was.
        return false
      }
    },
  })
}
