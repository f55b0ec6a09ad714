/*
 * Collects a small description of the machine for a feedback report and holds it to a strict
 * shape. Reading first bends what the system tells into the permitted values, then passes the
 * result through the same check that guards environments supplied by a caller. The check refuses,
 * the reader adapts: a new field or range has to be changed in both.
 */
import { arch, cpus, release, totalmem } from 'node:os'
import type { HostApplication } from '#desktop/host.ts'
import { refusing } from '#shared/diagnostics/failures.ts'
import { exactRecord, literal, matches, matching, nullable, oneOf, boolean, safeInteger } from '#shared/kit/records.ts'

/**
 * A digit first, then at most 63 more characters, without spaces or slashes; "12.4" fits and an
 * empty text does not.
 */
export const VERSION_TEXT = /^\d[A-Za-z0-9.+-]{0,63}$/
const COMPONENTS = ['runtime', 'webEngine', 'scriptEngine'] as const
const ARCHITECTURES = ['x64', 'arm64', 'ia32', 'other'] as const
const OS_VERSION = /^[0-9.]{1,64}$/
const GIBIBYTE = 1024 ** 3

/** What a report says of the machine. */
export interface FeedbackEnvironment {
  readonly schemaVersion: 1
  readonly architecture: (typeof ARCHITECTURES)[number]
  readonly osVersion: string
  readonly versions: Readonly<Partial<Record<(typeof COMPONENTS)[number], string>>>
  readonly logicalProcessors: number
  readonly memoryGiB: number
  readonly hardwareAcceleration: boolean | null
}

const KEYS = [
  'schemaVersion',
  'architecture',
  'osVersion',
  'versions',
  'logicalProcessors',
  'memoryGiB',
  'hardwareAcceleration',
] as const

export const badMetadata = refusing('SAFE_DIAGNOSTICS_FEEDBACK_METADATA_INVALID')

export function cleanFeedbackEnvironment(value: unknown): FeedbackEnvironment {
  const given = exactRecord(value, KEYS, badMetadata)
  // No component is required, but a name outside the three is refused.
  const versions = exactRecord(given.versions, [], badMetadata, COMPONENTS)
  for (const version of Object.values(versions)) matching(version, VERSION_TEXT, badMetadata)
  const { osVersion } = given
  // Freezing is shallow, so the versions are copied and frozen separately.
  return Object.freeze({
    schemaVersion: literal(given.schemaVersion, 1, badMetadata),
    architecture: oneOf(given.architecture, ARCHITECTURES, badMetadata),
    osVersion: osVersion === 'unavailable' ? osVersion : matching(osVersion, OS_VERSION, badMetadata),
    versions: Object.freeze({ ...versions }) as FeedbackEnvironment['versions'],
    logicalProcessors: safeInteger(given.logicalProcessors, { min: 0, max: 512 }, badMetadata),
    memoryGiB: safeInteger(given.memoryGiB, { min: 0, max: 1024 }, badMetadata),
    hardwareAcceleration: nullable(given.hardwareAcceleration, (state) => boolean(state, badMetadata)),
  })
}

export function readFeedbackEnvironment(
  application: Pick<HostApplication, 'versions' | 'isHardwareAccelerated'>,
): FeedbackEnvironment {
  // Unfit versions are dropped here, since a single one would make the check below refuse the
  // whole environment.
  const versions = Object.entries(application.versions()).filter(([, version]) => matches(version, VERSION_TEXT))
  // Values are fitted to the limits of the check: 600 processors become 512, and 15.7 GiB is
  // rounded up to 16. A release such as "5.15.0-generic" has letters, so it turns into
  // "unavailable".
  return cleanFeedbackEnvironment({
    schemaVersion: 1,
    architecture: ARCHITECTURES.find((name) => name === arch()) ?? 'other',
    osVersion: OS_VERSION.test(release()) ? release() : 'unavailable',
    versions: Object.fromEntries(versions),
    logicalProcessors: Math.min(512, cpus().length),
    memoryGiB: Math.min(1024, Math.ceil(totalmem() / GIBIBYTE)),
    hardwareAcceleration: application.isHardwareAccelerated(),
  })
}
