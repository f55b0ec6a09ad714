/*
 * Checks that a stored binding has exactly the expected members and belongs to the canvas of the
 * given run. The checks go from the outer shape through the facts to the paths and file
 * identities, and the first misfit throws.
 */
import { basename, isAbsolute } from 'node:path'
import { matches } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { QueryStorageBinding } from '../../../context/saved-canvas/storage-binding.ts'
import { canvasScopeOf } from '../../../store/thread-of-run.ts'
import { DIGEST, exact, fail, sameCanonical } from '../../schema/fields.ts'

const SCHEMA = 'assistant-canvas-query-storage-binding-v2'
const PATHS = ['markerPath', 'primaryPath', 'rootPath'] as const
const IDENTITIES = ['markerIdentity', 'primaryIdentity', 'rootIdentity'] as const
const STORAGE = ['canvasId', 'locatorKey', 'primaryDigest', 'storageKind', 'workflowFileName', ...PATHS, ...IDENTITIES]

const invalid = (): never => fail('INVALID', 'canvas storage binding is invalid')

function assertFileIdentity(value: unknown): void {
  const facts = exact(value, ['dev', 'ino', 'mtimeNs', 'nlink', 'size'], [], 'canvas file identity')
  // File facts are strings of 1 to 40 decimal digits. As numbers, nanosecond times would exceed
  // the range in which integers are exact; signs and fractions are refused.
  if (!Object.values(facts).every((fact) => matches(fact, /^\d{1,40}$/))) invalid()
}

/** Which file a capture was read from, as a fact of the past: nothing here looks at the file. */
export function storageBinding(value: unknown, scope: RunScope): QueryStorageBinding {
  const keys = ['schema', 'canvas', 'authorityEpoch', 'identityRevision', 'storage'] as const
  const given = exact(value, keys, ['canvasFactsDigest'], 'canvas storage binding')
  const storage = exact<string>(given.storage, STORAGE, [], 'canvas storage')
  const { authorityEpoch, canvasFactsDigest, identityRevision } = given
  // The expected canvas comes from the run's scope, not from the binding, so a binding made for
  // another canvas cannot vouch for itself.
  const canvas = canvasScopeOf(scope)
  const { locatorKey, workflowFileName: fileName } = storage
  // Epochs start at 1, revisions at 0. The file name must equal its own `basename`: `a/b.json` is
  // refused because that gives `b.json`.
  const isSound =
    given.schema === SCHEMA &&
    sameCanonical(given.canvas, canvas) &&
    Number.isSafeInteger(authorityEpoch) &&
    (authorityEpoch as number) >= 1 &&
    Number.isSafeInteger(identityRevision) &&
    (identityRevision as number) >= 0 &&
    (canvasFactsDigest === undefined || matches(canvasFactsDigest, DIGEST)) &&
    storage.canvasId === canvas.canvasId &&
    isOneOf(storage.storageKind, ['project', 'personal']) &&
    typeof locatorKey === 'string' &&
    locatorKey !== '' &&
    matches(storage.primaryDigest, DIGEST) &&
    typeof fileName === 'string' &&
    fileName !== '' &&
    basename(fileName) === fileName
  if (!isSound) invalid()
  for (const key of PATHS) {
    const path = storage[key]
    // Paths must be absolute, as a relative one would depend on the working directory, and must
    // hold no NUL character.
    if (typeof path !== 'string' || !isAbsolute(path) || path.includes('\0')) invalid()
  }
  for (const key of IDENTITIES) assertFileIdentity(storage[key])
  // Returns the given value itself, not a copy, so it is no more frozen than it was before.
  return value as QueryStorageBinding
}
