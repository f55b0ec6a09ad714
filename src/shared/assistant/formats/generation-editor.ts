/*
 * Validates the data for editing a generation from its confirmation card and ties its parts
 * together. The selection is cleaned before the profile, because the profile must belong to the
 * selection's spec and to the record's operation. A bad selection throws the edit cleaner's code,
 * not the one defined here.
 */
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, list, matching, type Fail } from '#shared/kit/records.ts'
import {
  type GenerationInputProfile,
  normalizeGenerationInputHints,
  SCHEMA as HINTS_SCHEMA,
} from '#shared/models/inputs/input-hints.ts'
import { clean as cleanEdit, type GenerationEdit } from './generation-edit.ts'

/** What a confirmation card needs to offer an edit of its generation. */
export interface GenerationEditorProjection {
  readonly activityId: string
  readonly confirmationId: string
  readonly operation: string
  /** What the chosen spec accepts. */
  readonly profile: GenerationInputProfile
  readonly referenceRoles: readonly string[]
  readonly selection: GenerationEdit
}

const fail: Fail = () => {
  throw codedError('ASSISTANT_GENERATION_EDITOR_INVALID')
}

/**
 * The shared normalizer takes a whole hints document, so the single profile is wrapped in one. If
 * no profile comes back, the comparison with `operation` fails and the value is refused. The
 * caller gets the normalizer's profile, not the raw value.
 */
function readProfile(value: unknown, operation: string, specId: string): GenerationInputProfile {
  const hints = normalizeGenerationInputHints({ schema: HINTS_SCHEMA, revision: 'confirmation', profiles: [value] })
  const profile = hints?.profiles[0]
  return profile?.operation === operation && profile.specId === specId ? profile : fail()
}

export function clean(value: unknown): GenerationEditorProjection {
  const record = exactRecord(
    value,
    ['activityId', 'confirmationId', 'operation', 'profile', 'referenceRoles', 'selection'],
    fail,
  )
  // "image.edit" passes; "image.Edit" and "text.edit" do not.
  const operation = matching(record.operation, /^(?:image|video|audio)\.[a-z-]{1,48}$/, fail)
  const selection = cleanEdit(record.selection)
  const role = (item: unknown) => matching(item, /^[a-z][a-z0-9_-]{0,63}$/, fail)
  return Object.freeze({
    activityId: matching(record.activityId, /^main-activity-[0-9a-f]{32}$/, fail),
    confirmationId: matching(record.confirmationId, /^generate-confirm-[0-9a-f]{48}$/, fail),
    operation,
    profile: readProfile(record.profile, operation, selection.specId),
    referenceRoles: list(record.referenceRoles, { max: 32 }, role, fail),
    selection,
  })
}
