/*
 * Copies a scope into a new frozen record, or throws when its shape, keys or values are not
 * allowed. snapshotScopeDescriptors takes the property descriptors once; snapshotPlainScope checks
 * the keys and then reads the values from those descriptors, not from the scope again, so a later
 * change to the scope does not reach the copy.
 */
import { codedError } from '#shared/kit/errors.ts'
import { plainRecord, refuse } from '#shared/kit/records.ts'
import { codePointLength, isRecord } from '#shared/kit/values.ts'

// A scope is a flat record of texts and numbers that says whose work something is.

const CODE = 'SCOPE_INVALID'
const FORBIDDEN_KEYS = ['__proto__', 'prototype', 'constructor']
const fail = refuse(CODE)

type Scalar = string | number | undefined

export interface ScopeOptions<Key> {
  /** All allowed keys unless given. */
  readonly requiredKeys?: readonly Key[]
  /**
   * Counted for each text; without it there is no limit.
   */
  readonly maxStringCodePoints?: number
}

export function snapshotScopeDescriptors(scope: unknown): { descriptors: PropertyDescriptorMap; keys: string[] } {
  if (!isRecord(scope)) return fail('scope must be a plain data object')
  try {
    const descriptors = Object.getOwnPropertyDescriptors(plainRecord(scope, fail))
    const keys = Object.keys(descriptors)
    // Thrown inside the try, so the caller sees 'scope could not be snapshotted' and finds the
    // forbidden key in the cause.
    return keys.some((key) => FORBIDDEN_KEYS.includes(key)) ? fail('forbidden key') : { descriptors, keys }
  } catch (cause) {
    throw codedError(CODE, 'scope could not be snapshotted', { cause })
  }
}

function readScalar(key: string, value: unknown, maxCodePoints: number): Scalar {
  if (typeof value === 'string')
    return codePointLength(value) > maxCodePoints ? fail(`scope.${key} is too long`) : value
  return typeof value === 'number' || value === undefined ? value : fail(`scope.${key} is not an allowed scalar`)
}

export function snapshotPlainScope(
  scope: unknown,
  allowedKeys: readonly string[],
  { requiredKeys = allowedKeys, maxStringCodePoints = Infinity }: ScopeOptions<string> = {},
): Readonly<Record<string, Scalar>> {
  const { descriptors, keys } = snapshotScopeDescriptors(scope)
  if (keys.some((key) => !allowedKeys.includes(key))) fail('scope contains unknown keys')
  // Only presence counts: a required key whose value is undefined passes.
  for (const key of requiredKeys) if (!keys.includes(key)) fail(`scope is missing ${key}`)
  // Goes by allowedKeys, so the order of the scope does not matter: with ['id', 'note'] allowed, {
  // note, id } is copied with id first.
  const entries = allowedKeys
    .filter((key) => keys.includes(key))
    .map((key) => [key, readScalar(key, descriptors[key]?.value, maxStringCodePoints)] as const)
  return Object.freeze(Object.fromEntries(entries))
}
