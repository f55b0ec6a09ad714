/*
 * Keeps a list of hidden models beside the list of shown ones, so that a catalogue refresh can
 * tell a new model from one the user turned off. `reconcileNodeModelVisibility` adds the cloud
 * models of the next catalogue to the shown list and takes the hidden ones out.
 * `setPoolNodeModelVisibility` reconciles first and then changes both lists, so that they keep
 * agreeing. A marker in place of either record stops the reconciliation and passes through
 * untouched.
 */
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, literal, type Fail } from '#shared/kit/records.ts'
import { unique } from '#shared/kit/values.ts'
import {
  byKind,
  cleanPreferences,
  modelIdsOfKind,
  modelPreferencesForPool,
  readModelIdsByKind,
  setNodeModelVisibility,
  type GenerationKind,
  type ModelIdsByKind,
  type PoolWithPreferences,
  type StoredModelPreferences,
} from './model-preferences.ts'
import { recordOrMarker, type UnavailableMarker } from './unavailable-marker.ts'

/** The models that the user hid: they stay hidden across catalogue refreshes, while new ones show up by themselves. */
export interface NodeModelVisibilityPolicy {
  readonly version: 1
  readonly hidden: ModelIdsByKind
}

export type StoredVisibilityPolicy = NodeModelVisibilityPolicy | UnavailableMarker

export interface NodeModelVisibility {
  readonly preferences: StoredModelPreferences
  readonly nodeModelVisibilityPolicy: StoredVisibilityPolicy
}

interface PoolWithPolicy extends PoolWithPreferences {
  readonly nodeModelVisibilityPolicy?: unknown
}

/**
 * Passed into the shared `readModelIdsByKind` too, so a bad list in a policy is reported under
 * this code and not as invalid preferences.
 */
const fail: Fail = () => {
  throw codedError('NODE_MODEL_VISIBILITY_POLICY_INVALID')
}

function cleanPolicy(value: unknown): NodeModelVisibilityPolicy {
  const record = exactRecord(value, ['version', 'hidden'], fail)
  return Object.freeze({ version: literal(record.version, 1, fail), hidden: readModelIdsByKind(record.hidden, fail) })
}

const without = (ids: readonly string[], others: readonly string[]) => ids.filter((id) => !others.includes(id))

export function normalizeNodeModelVisibilityPolicy(value: unknown): StoredVisibilityPolicy | undefined {
  return value === undefined ? undefined : recordOrMarker(value, cleanPolicy)
}

/** In a pool that predates the policy, every model that the preferences do not show counts as hidden by the user. */
export function nodeModelVisibilityPolicyForPool(pool: PoolWithPolicy): StoredVisibilityPolicy {
  const stored = normalizeNodeModelVisibilityPolicy(pool.nodeModelVisibilityPolicy)
  if (stored) return stored
  const preferences = modelPreferencesForPool(pool)
  // With unreadable preferences nothing shows what the user hid, so their marker also stands in
  // for the policy.
  if (preferences.version !== 1) return preferences
  // With image models a, b and c in the pool and a and c shown, the hidden list for images is [b].
  const hidden = byKind((kind) => without(modelIdsOfKind(pool.items, kind), preferences.nodeModelVisibility[kind]))
  return cleanPolicy({ version: 1, hidden })
}

export function reconcileNodeModelVisibility(
  pool: PoolWithPolicy,
  nextItems: NonNullable<PoolWithPreferences['items']>,
  preferences: StoredModelPreferences = modelPreferencesForPool(pool),
): NodeModelVisibility {
  const policy = nodeModelVisibilityPolicyForPool(pool)
  if (policy.version !== 1 || preferences.version !== 1) return { preferences, nodeModelVisibilityPolicy: policy }
  // Only cloud items are added by themselves; a model of another access type appears only if the
  // preferences already list it.
  const cloudItems = nextItems.filter((item) => item.accessType === 'cloud')
  const nodeModelVisibility = byKind((kind) => {
    // Shown [a, b], cloud models [b, c, d] and hidden [d] give a, b and c. A shown model that left
    // the catalogue stays listed.
    const listed = unique([...preferences.nodeModelVisibility[kind], ...modelIdsOfKind(cloudItems, kind)])
    return without(listed, policy.hidden[kind])
  })
  return { preferences: cleanPreferences({ ...preferences, nodeModelVisibility }), nodeModelVisibilityPolicy: policy }
}

export function setPoolNodeModelVisibility<Pool extends PoolWithPolicy>(
  pool: Pool,
  kind: GenerationKind,
  modelItemId: string,
  visible: boolean,
): Omit<Pool, keyof NodeModelVisibility> & NodeModelVisibility {
  const { preferences, nodeModelVisibilityPolicy: policy } = reconcileNodeModelVisibility(pool, pool.items ?? [])
  // Catches only a policy marker. A preferences marker beside a valid policy is refused by the
  // next call, which cleans the preferences before editing.
  if (policy.version !== 1) throw codedError('NODE_MODEL_VISIBILITY_POLICY_UNAVAILABLE')
  const nextPreferences = setNodeModelVisibility(preferences, kind, modelItemId, visible)
  // The id is taken out first and appended only when hiding, so it occurs at most once, as the
  // `distinct` check in `cleanPolicy` demands.
  const hidden = [...without(policy.hidden[kind], [modelItemId]), ...(visible ? [] : [modelItemId])]
  return {
    ...pool,
    preferences: nextPreferences,
    nodeModelVisibilityPolicy: cleanPolicy({ version: 1, hidden: { ...policy.hidden, [kind]: hidden } }),
  }
}
