/*
 * Parses version texts into frozen parts and orders them. The three core numbers are compared
 * first, then the pre-release identifiers, and the result is reduced to -1, 0 or 1. Texts that do
 * not match the pattern throw an error carrying the caller's label. requireStrictlyNewerVersion
 * builds on both steps and lets an offer through only when it ranks above the current version.
 */
import { scalarText } from '#shared/models/cloud/texts.ts'

/** Semantic versioning, except that a number among the pre-release identifiers may have leading zeros. */
export const STRICT_VERSION_PATTERN =
  /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)(?:-([\da-z-]+(?:\.[\da-z-]+)*))?(?:\+[\da-z-]+(?:\.[\da-z-]+)*)?$/i

export interface ParsedVersion {
  readonly core: readonly [number, number, number]
  readonly prerelease: readonly string[]
  /** Trimmed, with its build metadata. */
  readonly text: string
}

/** `label` names the value to the user. */
export function parseStrictVersion(value: unknown, label = '版本'): ParsedVersion {
  const text = scalarText(value).trim()
  const match = STRICT_VERSION_PATTERN.exec(text)
  if (!match) throw new Error(`${label}格式无效。`)
  // Without a pre-release part the default is an empty text, which the filter below turns into an
  // empty list.
  const [, major, minor, patch, prerelease = ''] = match
  return Object.freeze({
    core: Object.freeze([Number(major), Number(minor), Number(patch)] as const),
    prerelease: Object.freeze(prerelease.split('.').filter(Boolean)),
    text,
  })
}

const collator = new Intl.Collator('en')
const isNumeric = (identifier: string) => /^\d+$/.test(identifier)

function compareIdentifiers(left: string, right: string): number {
  const [isLeftNumeric, isRightNumeric] = [isNumeric(left), isNumeric(right)]
  // A numeric identifier ranks below one with letters, so 1.0.0-7 comes before 1.0.0-beta.
  if (isLeftNumeric !== isRightNumeric) return isLeftNumeric ? -1 : 1
  // Date stamps among them are longer than a number can hold exactly.
  return isLeftNumeric ? Number(BigInt(left) - BigInt(right)) : collator.compare(left, right)
}

export function comparePrerelease(left: readonly string[], right: readonly string[]): -1 | 0 | 1 {
  // A release outranks its own pre-releases: for 1.2.0 against 1.2.0-beta this gives 1 - 0 = 1.
  // Two releases give 0.
  if (left.length === 0 || right.length === 0) return sign(Number(left.length === 0) - Number(right.length === 0))
  for (let place = 0; place < Math.max(left.length, right.length); place += 1) {
    const [mine, other] = [left[place], right[place]]
    // When all shared places are equal the longer list wins, so beta.1 is above beta.
    if (mine === undefined || other === undefined) return mine === undefined ? -1 : 1
    const difference = compareIdentifiers(mine, other)
    if (difference !== 0) return sign(difference)
  }
  return 0
}

/** Build metadata never takes part. */
export function compareStrictVersions(left: ParsedVersion | string, right: ParsedVersion | string): -1 | 0 | 1 {
  const target = typeof left === 'string' ? parseStrictVersion(left, '目标版本') : left
  const current = typeof right === 'string' ? parseStrictVersion(right, '当前版本') : right
  // Takes the first place that differs: 1.3.0 against 1.2.9 gives 0, 1, -9, and the 1 decides.
  // Equal cores find nothing, which leaves the answer to the pre-release parts.
  const difference = target.core.map((part, place) => part - current.core[place]!).find(Boolean)
  return difference ? sign(difference) : comparePrerelease(target.prerelease, current.prerelease)
}

/** The target's text. */
export function requireStrictlyNewerVersion(target: unknown, current: unknown): string {
  const offered = parseStrictVersion(target, '云端目标版本')
  // Equal versions are refused as well, and so are two that differ in build metadata alone.
  if (compareStrictVersions(offered, parseStrictVersion(current, '当前客户端版本')) > 0) return offered.text
  throw new Error('云端目标版本必须严格高于当前客户端版本。')
}

const sign = (difference: number) => Math.sign(difference) as -1 | 0 | 1
