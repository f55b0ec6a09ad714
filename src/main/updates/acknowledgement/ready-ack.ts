/*
 * Writes the small file by which a freshly installed version tells the update helper that it is
 * running. The launch options lead to the attempt's transaction, and that is compared step by step
 * with the running program: identity, target, version, token, path and build. A mismatch throws a
 * coded error before anything is written. An acknowledgement that is already there is accepted
 * only if it says the same and is recent, and it is then left as it is.
 */
import { randomBytes } from 'node:crypto'
import { readFileSync, renameSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import { codedError } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, asText, firstText, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import type { PackageChannelInfo } from '#main/account/settings/package-channel.ts'
import { replaceFileDurable } from '#main/platform/files/atomic-publish.ts'
import { isInside, isSingleName, linkStatusIfPresent, samePath } from '#main/platform/files/paths.ts'
import { temporaryPathBeside } from '#main/platform/files/scoped-files.ts'
import { readJsonOrNull } from '#main/platform/files/text-files.ts'
import type { Installation } from '#main/platform/installation.ts'
import { OFFICIAL_UPDATE_APP_ID, OFFICIAL_UPDATE_CHANNEL, UPDATE_FILES, type UpdateReadyAck } from '../protocol.ts'
import type { UpdateAckOptions } from '../types.ts'

/**
 * Three numbers without leading zeros or suffixes: 1.2.3 fits, 1.02.3 and 1.2.3-beta.1 do not.
 */
const PLAIN_VERSION = /^(?:0|[1-9]\d*)(?:\.(?:0|[1-9]\d*)){2}$/
const ACK_TOKEN = /^[\w-]{24,160}$/
/** A second start within this time finds its acknowledgement in place; an older one never counts for a new start. */
const REUSE_WINDOW_MS = 60_000

export interface ReadyAckNeeds {
  readonly installation: Pick<Installation, 'isPackaged' | 'resourcesFolder' | 'version'>
  readonly userDataFolder: string
  readonly getPackageChannelInfo: () => Pick<PackageChannelInfo, 'appVersion' | 'channel'>
  /** What the helper started this version with. */
  readonly launchOptions: UpdateAckOptions | null
  readonly executablePath?: string
}

export type ReadyAckAnswer =
  | { readonly ok: true; readonly reused: boolean }
  | { readonly ok: false; readonly code: 'UPDATE_READY_ACK_NOT_REQUESTED' }

/**
 * Throws with a machine-readable code and narrows the condition's type for the lines after it.
 */
function demand(condition: boolean, code: string): asserts condition {
  if (!condition) throw codedError(code)
}

/** The commit that the running build was made from, or nothing. */
export const readBuildMetadata = (resourcesFolder: string): string =>
  trimmedText(asRecord(readJsonOrNull(join(resourcesFolder, 'build-metadata.json'))).buildCommit)

/** The helper waits for the name alone, so the folder is not flushed. */
export function writeAtomicJson(filePath: string, value: object): void {
  // The content goes out under a random name beside the target and takes the final name by a
  // rename, so a reader who waits for that name does not meet a half-written file. Mode 0o600
  // limits access to the owner where the platform honours it.
  replaceFileDurable(filePath, `${JSON.stringify(value)}\n`, {
    tempPath: temporaryPathBeside(filePath, randomBytes(6).toString('hex')),
    mode: 0o600,
    publish: renameSync,
    flushFolder() {},
  })
}

/**
 * Compares the fixed fields strictly, the program path as a path and the time by its age. The
 * distance counts in both directions, so a clock that was set back by more than a minute also ends
 * the match. A time that cannot be parsed gives NaN, which fails the comparison.
 */
export function existingAckMatches(filePath: string, expected: UpdateReadyAck): boolean {
  const found = asRecord(readJsonOrNull(filePath))
  const { exePath, readyAt, ...fixed } = expected
  return (
    Object.entries(fixed).every(([name, value]) => found[name] === value) &&
    samePath(asText(found.exePath), exePath) &&
    Math.abs(Date.now() - Date.parse(asText(found.readyAt))) <= REUSE_WINDOW_MS
  )
}

/**
 * The place and the file name are checked before the file is opened. Unreadable content, broken
 * JSON and a bare JSON `null` all end in the same code.
 */
function readTransaction(transactionPath: string, userDataFolder: string): UnknownRecord {
  const isInPlace =
    isInside(join(userDataFolder, 'updates', 'transactions'), transactionPath) &&
    basename(transactionPath) === UPDATE_FILES.transaction
  demand(isInPlace, 'UPDATE_READY_ACK_TRANSACTION_PATH_INVALID')
  const transaction = orNull((): unknown => JSON.parse(readFileSync(transactionPath, 'utf8')))
  demand(transaction !== null, 'UPDATE_READY_ACK_TRANSACTION_INVALID')
  return asRecord(transaction)
}

/** Says to the helper that this version came up. Whatever does not fit the attempt throws its code. */
export function writeUpdateReadyAck(needs: ReadyAckNeeds): ReadyAckAnswer {
  const { installation, launchOptions, executablePath = process.execPath } = needs
  // A start without the helper's switches is ordinary, so it gets an answer instead of an error.
  if (!launchOptions) return Object.freeze({ ok: false, code: 'UPDATE_READY_ACK_NOT_REQUESTED' })
  demand(installation.isPackaged, 'UPDATE_READY_ACK_NOT_PACKAGED')

  const transactionPath = resolve(launchOptions.transactionPath)
  const transaction = readTransaction(transactionPath, needs.userDataFolder)
  const [ack, expected, candidate] = [transaction.ack, transaction.expected, transaction.candidate].map(asRecord)
  const attemptId = trimmedText(transaction.attemptId)
  const isOurs = trimmedText(transaction.appId) === OFFICIAL_UPDATE_APP_ID
  // The id in the file must equal the one in the switches, so a path that leads to another
  // attempt's transaction is refused.
  demand(isOurs && attemptId === launchOptions.attemptId, 'UPDATE_READY_ACK_IDENTITY_INVALID')

  const version = firstText(transaction.toVersion, candidate?.latestVersion)
  const installRoot = trimmedText(transaction.installRoot)
  const targetExeName = trimmedText(transaction.targetExeName)
  // The program must be a single name; something like `../Tessary Hub.exe` would lead the joined
  // path out of the install root.
  const isTarget = PLAIN_VERSION.test(version) && isAbsolute(installRoot) && isSingleName(targetExeName)
  demand(isTarget, 'UPDATE_READY_ACK_TARGET_INVALID')
  demand(samePath(executablePath, join(installRoot, targetExeName)), 'UPDATE_READY_ACK_EXE_PATH_MISMATCH')

  const packaged = needs.getPackageChannelInfo()
  // The version recorded with the package goes first, and the installation's own fills in when
  // that one is empty.
  const isVersion = firstText(packaged.appVersion, installation.version) === version
  demand(isVersion && packaged.channel === OFFICIAL_UPDATE_CHANNEL, 'UPDATE_READY_ACK_VERSION_MISMATCH')

  const token = trimmedText(ack?.token)
  demand(ACK_TOKEN.test(token), 'UPDATE_READY_ACK_TOKEN_INVALID')
  const ackPath = resolve(asText(ack?.path))
  // Keeps the write inside this attempt's folder and under the one agreed name, whatever path the
  // transaction gives.
  const isAckPath = isInside(dirname(transactionPath), ackPath) && basename(ackPath) === UPDATE_FILES.acknowledgement
  demand(isAckPath, 'UPDATE_READY_ACK_PATH_INVALID')

  const buildCommit = readBuildMetadata(installation.resourcesFolder)
  const expectedCommit = firstText(expected?.buildCommit, candidate?.buildCommit)
  // No expected commit means no comparison. Otherwise the match is exact, so the same commit in
  // capitals is refused.
  demand(expectedCommit === '' || expectedCommit === buildCommit, 'UPDATE_READY_ACK_BUILD_MISMATCH')

  const acknowledgement: UpdateReadyAck = {
    schemaVersion: 1,
    attemptId,
    token,
    appId: OFFICIAL_UPDATE_APP_ID,
    version,
    exePath: resolve(executablePath),
    buildCommit,
    rendererReady: true,
    readyAt: new Date().toISOString(),
  }
  const isThere = linkStatusIfPresent(ackPath) !== null
  // A second start within the minute passes here with `reused` true, and the file keeps its first
  // `readyAt`. Anything else under that name is refused, not overwritten.
  demand(!isThere || existingAckMatches(ackPath, acknowledgement), 'UPDATE_READY_ACK_ALREADY_EXISTS')
  if (!isThere) writeAtomicJson(ackPath, acknowledgement)
  return Object.freeze({ ok: true, reused: isThere })
}
