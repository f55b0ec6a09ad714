/*
 * Defines what a cue must look like and checks unknown values against it. isFocusCue tests the
 * names, the scope, the targets and the revision, and accepts the stated behavior only if it
 * equals the one that behaviorFor derives from the action kind and the number of targets.
 */
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import type { FocusBehavior } from './focus-plans.ts'

export const MAX_FOCUS_REQUEST_TARGETS = 200
/**
 * Holds for each action kind except 'focus-request'.
 */
const MAX_CUE_TARGETS = 100
/**
 * The type of FocusCue's scope is derived from this list, so a name added here is both required
 * and checked.
 */
const SCOPE_MEMBERS = ['workspaceId', 'projectId', 'canvasId', 'threadId', 'workflowScopeKey'] as const

export type CuePresentation = 'inspect' | 'edit-prompt'

/** The assistant's request to bring nodes into view. */
export interface FocusCue {
  readonly cueId: string
  readonly scope: Readonly<Record<(typeof SCOPE_MEMBERS)[number], string>>
  readonly actionKind: 'arrange-selection' | 'create-one' | 'move-one' | 'focus-request'
  readonly behavior: FocusBehavior
  readonly targetNodeIds: readonly string[]
  readonly presentation?: CuePresentation
  readonly centerTargets?: true
  /** The user's interaction revision when the cue was planned. */
  readonly userInteractionRevision: number
}

/**
 * Outer blanks are refused, not trimmed away: 'n1 ' fails.
 */
const isName = (value: unknown, longest: number) =>
  typeof value === 'string' && value.length >= 1 && value.length <= longest && value === value.trim()

/** The one behaviour that goes with a kind of action on so many targets. */
function behaviorFor(actionKind: unknown, targetCount: number): FocusBehavior | null {
  if (actionKind === 'arrange-selection') return 'fit-affected'
  if (actionKind === 'focus-request') return targetCount === 1 ? 'center-single' : 'fit-affected'
  // Two targets for 'create-one' give null, as does an unknown kind. isFocusCue therefore refuses
  // a null behavior separately, or null would match null.
  return isOneOf(actionKind, ['create-one', 'move-one']) && targetCount === 1 ? 'center-single' : null
}

export function isFocusCue(value: unknown): value is FocusCue {
  const {
    cueId,
    scope,
    actionKind,
    behavior,
    targetNodeIds: ids,
    presentation,
    centerTargets,
    userInteractionRevision: revision,
  } = asRecord(value)
  const limit = actionKind === 'focus-request' ? MAX_FOCUS_REQUEST_TARGETS : MAX_CUE_TARGETS
  // The length is tested before the set is built, so an overlong list is not walked through. Ids
  // a, b, a make a set of 2 against 3 and are refused.
  if (!Array.isArray(ids) || ids.length < 1 || ids.length > limit || new Set(ids).size < ids.length) return false
  return (
    isName(cueId, 256) &&
    SCOPE_MEMBERS.every((member) => isName(asRecord(scope)[member], 512)) &&
    ids.every((id) => isName(id, 256)) &&
    behavior !== null &&
    behavior === behaviorFor(actionKind, ids.length) &&
    isOneOf(presentation, [undefined, 'inspect', 'edit-prompt']) &&
    isOneOf(centerTargets, [undefined, true]) &&
    Number.isSafeInteger(revision) &&
    Number(revision) >= 0
  )
}
