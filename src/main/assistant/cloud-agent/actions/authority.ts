/*
 * Issues a grant for one canvas action after comparing three sources: the durable records of the
 * run, the proof of the owner that prepared the action and, where the request carries a
 * confirmation, the stored approval. The run's facts are read before the owner is asked and again
 * afterwards, so a change in between ends in a conflict. The clock is read last, so time spent
 * waiting counts against the deadline. Nothing is stored, and a grant is therefore checked later
 * by issuing it again and comparing the two.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import { orNull, plainRecord } from '#shared/kit/records.ts'
import { pickMembers } from '#shared/kit/values.ts'
import {
  ACTION_IDENTITY_KEYS,
  ACTION_WINDOW,
  type ActionGrant,
  type ActionIdentity,
  assertRisk,
  BRIDGE_VERSION,
  cleanActionIdentity,
  cleanAssistantProviderCanvasActionGrantV2,
  cleanGrantBinding,
  cleanGrantConfirmation,
  cleanGrantRequest,
  failAuthority,
  GRANT_REQUEST_KEYS,
  GRANT_SCHEMA,
  grantableCapability,
  type GrantConfirmation,
  type GrantRequest,
  type RiskLevel,
} from '../evidence/action-grant.ts'
import { catalogBindingOf } from '../plans/plan-fields.ts'
import type { AcceptedCallReads } from '../records/accepted-source.ts'
import { cleanFrozenStart, frozenStartDigest } from '../records/frozen-start.ts'
import { toolNameDigest } from '../records/tool-families.ts'
import { CATALOG_V2 } from '../schema/catalog-binding.ts'
import { exact, safeId, safeTime, sameCanonical, TOOL_ID } from '../schema/fields.ts'
import type { ProviderProcessToolRecord } from '../types.ts'
import { findActiveCall, isUnclaimed } from './action-stores.ts'

/**
 * The two proofs carry different schemas, so a preparation can never pass for an approval.
 */
export const PREPARED_SCHEMA = 'assistant-provider-canvas-prepared-authority-v2'
export const CONFIRMED_SCHEMA = 'assistant-provider-canvas-confirmation-authority-v2'
const MAX_OWNERS = 32

/** What an owner has prepared, told again from its own records. */
export interface PreparationProof extends GrantRequest {
  /**
   * Tool, capability and risk are added to the fields of the request, so the owner has to name
   * them itself.
   */
  readonly schema: typeof PREPARED_SCHEMA
  readonly toolName: string
  readonly capabilityId: string
  readonly riskLevel: RiskLevel
}

export interface ConfirmationProof extends ActionIdentity {
  readonly schema: typeof CONFIRMED_SCHEMA
  readonly status: 'approved'
  readonly confirmation: GrantConfirmation
}

/** Whoever carries out a tool. The composition names it, never the page or the model. */
export interface ImplementedOwner {
  readonly ownerId: string
  readonly toolName: string
  readonly capabilityId: string
  readonly bridgeVersion: typeof BRIDGE_VERSION
  /**
   * Both reads give unknown on purpose: an owner's answer is checked field by field before it
   * counts.
   */
  readonly readPreparedIntent: (identity: ActionIdentity) => Promise<unknown>
  readonly readConfirmation: (identity: ActionIdentity & { readonly confirmationId: string }) => Promise<unknown>
  /**
   * The never parameters let owners with any argument list fit this type. Nothing here calls
   * execute or verifyReceipt; the registry merely requires them.
   */
  readonly execute: (...given: never[]) => Promise<unknown>
  readonly verifyReceipt: (...given: never[]) => Promise<unknown>
}

export interface AuthorityNeeds {
  readonly processRunStore: AcceptedCallReads
  /**
   * Falls back to Date.now, so a replacement has to count in milliseconds on the same scale as the
   * deadlines.
   */
  readonly clock?: () => number
  readonly implementedOwners?: readonly ImplementedOwner[]
}

const OWNER_KEYS = ['ownerId', 'toolName', 'capabilityId', 'bridgeVersion'] as const
const OWNER_OPERATIONS = ['readPreparedIntent', 'readConfirmation', 'execute', 'verifyReceipt'] as const

const invalid = (reason: string): never => failAuthority('INVALID', reason)
const conflict = (reason: string): never => failAuthority('IDENTITY_CONFLICT', reason)

/**
 * Runs once, when the authority is created, so a bad owner stops the set-up and not a later
 * action.
 */
function readRegistry(owners: readonly ImplementedOwner[]): ReadonlyMap<string, ImplementedOwner> {
  if (!Array.isArray(owners) || owners.length > MAX_OWNERS) invalid('owner registry is not a short list')
  const registry = new Map<string, ImplementedOwner>()
  for (const value of owners) {
    const given = plainRecord(value, () => invalid('owner is no plain record'))
    const keys = [...OWNER_KEYS, ...OWNER_OPERATIONS]
    // Sorting makes the order of keys irrelevant, while a missing or additional key is refused: an
    // owner has exactly the four data members and four functions named above.
    const isWhole =
      Object.keys(given).toSorted().join() === keys.toSorted().join() &&
      OWNER_OPERATIONS.every((name) => typeof given[name] === 'function') &&
      given.bridgeVersion === BRIDGE_VERSION
    if (!isWhole) invalid('owner is incomplete')
    // A shallow copy, so replacing a member of the given object later does not change the
    // registry. The functions then run with this copy as their receiver.
    const owner = { ...value }
    safeId(owner.ownerId, TOOL_ID, 'owner id')
    const { toolName } = grantableCapability(owner.toolName, owner.capabilityId)
    // Lookup is by tool name alone, so a second owner would silently take the place of the first.
    if (registry.has(toolName)) invalid('two owners of one tool')
    registry.set(toolName, owner)
  }
  return registry
}

/** A prepared owner must be the one that asks. */
function assertUnclaimed(tool: ProviderProcessToolRecord | null, request: GrantRequest): ProviderProcessToolRecord {
  // Null covers a closed run, a failed read and a call that cannot be found; the caller sees the
  // same conflict for these.
  if (!tool) return conflict('action does not belong to the active durable model call')
  const { actionRef, executionKey, intentDigest, state } = tool.owner
  // State 'none' passes because no owner has written anything yet. 'prepared' passes when action,
  // execution key and intent digest all match, so one differing digest is enough to refuse. Other
  // states pass this line but fail isUnclaimed below.
  const isOwn =
    state !== 'prepared' ||
    (actionRef === request.actionId && executionKey === request.executionKey && intentDigest === request.intentDigest)
  return isUnclaimed(tool) && isOwn ? tool : conflict('call has crossed its claim boundary')
}

/** Gives a grant only for what the run's records, the tool's owner and the user say at the same time. It keeps nothing. */
export function createAssistantProviderCanvasAuthorityOwnerV2(needs: AuthorityNeeds) {
  const { clock = Date.now, implementedOwners = [], processRunStore: store } = needs
  // The optional access lets a missing store end in the coded error below and not in a TypeError.
  const isWhole = [store?.read, store?.readStartDescriptor, clock].every((each) => typeof each === 'function')
  if (!isWhole) invalid('run store or clock is missing')
  const owners = readRegistry(implementedOwners)

  // Reads the tool, then the start, then the tool again. The second read proves that the call was
  // still open, unclaimed and the same after the start had been read.
  async function readAuthorityFacts(request: GrantRequest) {
    const { assistantModeId, modelCallRef, requestId, scope } = request
    const readTool = async () =>
      assertUnclaimed(findActiveCall(await store.read({ scope, requestId }), request), request)
    const tool = await readTool()
    const answer = await store.readStartDescriptor({ scope, requestId })
    if (answer.status !== 'ok') return conflict('start of the run is not available')
    // Cleaned against the scope of the request before any of its fields is compared.
    const start = cleanFrozenStart(answer.descriptor, scope)
    const isOfCall =
      start.toolCatalogVersion === CATALOG_V2 &&
      start.modelCallRef === modelCallRef &&
      start.assistantModeId === assistantModeId
    if (!isOfCall) conflict('action belongs to another start')
    // The tool record is matched by the digest of its name, and the readable name comes from the
    // start. With names a and b and the digest of b, toolName is b and others is empty. No match,
    // or two, is a conflict.
    const [toolName, ...others] = start.toolNames.filter((name) => toolNameDigest(name) === tool.nameDigest)
    if (!toolName || others.length > 0) return conflict('run was started without this tool')
    const binding = cleanGrantBinding(catalogBindingOf(start))
    const { nameDigest, requestSequence } = await readTool()
    // The same call reference is not enough: another name digest or sequence number means that the
    // accepted call is no longer the one the start was compared with.
    if (nameDigest !== tool.nameDigest || requestSequence !== tool.requestSequence) conflict('accepted call changed')
    // These fields are spread into the grant and compared as a whole by issue, so whatever is
    // added here becomes part of the grant's digest.
    return { binding, startDescriptorDigest: frozenStartDigest(start), toolName, requestSequence }
  }

  async function readRisk(owner: ImplementedOwner, request: GrantRequest): Promise<unknown> {
    // The owner is told the identity and not the whole request. The remaining fields of its proof
    // must come from its own records, or the comparison below would merely echo the caller.
    const identity = Object.freeze(pickMembers(request, ACTION_IDENTITY_KEYS))
    const keys = ['schema', ...GRANT_REQUEST_KEYS, 'toolName', 'capabilityId', 'riskLevel'] as const
    const proof = exact(await owner.readPreparedIntent(identity), keys, [], 'canvas action preparation proof')
    const isSame =
      proof.schema === PREPARED_SCHEMA &&
      proof.toolName === owner.toolName &&
      proof.capabilityId === owner.capabilityId &&
      owner.bridgeVersion === request.bridgeVersion &&
      sameCanonical(cleanGrantRequest(pickMembers(proof, GRANT_REQUEST_KEYS)), request)
    // Still unknown when it leaves here; issue has it judged by assertRisk before it goes into a
    // grant.
    return isSame ? proof.riskLevel : conflict('owner has prepared another action')
  }

  async function assertConfirmed(
    owner: ImplementedOwner,
    request: GrantRequest,
    confirmation: GrantConfirmation,
  ): Promise<void> {
    const identity = pickMembers(request, ACTION_IDENTITY_KEYS)
    const { confirmationId } = confirmation
    // Stands outside orNull, so a read that fails surfaces as its own error and is not mistaken
    // for a missing approval.
    const answer = await owner.readConfirmation(Object.freeze({ ...identity, confirmationId }))
    // A malformed proof throws inside and ends as null, so it gets the same answer as a proof that
    // does not match: confirmation required.
    const isConfirmed = orNull(() => {
      const keys = ['schema', 'status', ...ACTION_IDENTITY_KEYS, 'confirmation'] as const
      const proof = exact(answer, keys, [], 'canvas action confirmation proof')
      return (
        proof.schema === CONFIRMED_SCHEMA &&
        proof.status === 'approved' &&
        sameCanonical(cleanActionIdentity(proof), identity) &&
        sameCanonical(cleanGrantConfirmation(proof.confirmation), confirmation)
      )
    })
    if (!isConfirmed) failAuthority('CONFIRMATION_REQUIRED', 'exact durable approval is missing')
  }

  async function issue(value: unknown): Promise<ActionGrant> {
    const request = cleanGrantRequest(value)
    const facts = await readAuthorityFacts(request)
    // Asked for after the facts, because the tool name comes from the frozen start and not from
    // the request.
    const owner = owners.get(facts.toolName) ?? failAuthority('OWNER_UNAVAILABLE', 'nobody carries out this tool')
    const capability = grantableCapability(owner.toolName, owner.capabilityId)
    const riskLevel = await readRisk(owner, request)
    // Comes before the confirmation is read; a risk that does not fit the capability or the
    // request ends here.
    assertRisk(capability, request, riskLevel)
    const { claimDeadline, confirmation } = request
    if (confirmation) await assertConfirmed(owner, request, confirmation)
    // Owner calls can take long, and a stop or a claim may fall into that time. Without this
    // second reading the grant could rest on a call that has since ended.
    if (!sameCanonical(await readAuthorityFacts(request), facts)) conflict('facts changed while they were read')
    const now = safeTime(clock())
    // Deadlines are exclusive: with a claimDeadline of 1000, a clock at 999 is in time and one at
    // 1000 is late. A deadline further ahead than ACTION_WINDOW is refused too, so a caller cannot
    // give itself more time. A confirmation must also still be valid at this moment.
    const isInTime =
      now < claimDeadline && claimDeadline - now <= ACTION_WINDOW && (!confirmation || now < confirmation.expiresAt)
    if (!isInTime) failAuthority('EXPIRED', 'time to claim has passed or has not come')
    const { capabilityId, permission } = capability
    // Facts and owner fields are spread after the request, so they win over a field of the same
    // name. The time of issue is left out, which is what lets the same request yield the same
    // bytes again.
    const grant = {
      schema: GRANT_SCHEMA,
      ...request,
      ...facts,
      capabilityId,
      permission,
      ownerId: owner.ownerId,
      riskLevel,
    }
    return cleanAssistantProviderCanvasActionGrantV2({ ...grant, actionGrantDigest: digest(GRANT_SCHEMA, grant) })
  }

  return Object.freeze({
    issue,
    /** The grant itself, if it would be given again in every byte. */
    async assertCurrent(value: unknown): Promise<ActionGrant> {
      const grant = cleanAssistantProviderCanvasActionGrantV2(value)
      // Goes through the whole of issue, so a grant stops being current once its call is claimed,
      // its run closes or its deadline passes, even if no byte of it has changed.
      const again = await issue(pickMembers(grant, GRANT_REQUEST_KEYS))
      return sameCanonical(again, grant) ? grant : conflict('grant is no longer current')
    },
  })
}
