import { randomBytes } from 'node:crypto'
import { basename, isAbsolute, join } from 'node:path'
import { matches } from '#shared/kit/records.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import { SHA256_PATTERN } from '#shared/updates/installer-checks.ts'
import { isSingleName, samePath } from '#main/platform/files/paths.ts'
import { resolveInside } from '../files/file-kit.ts'
import {
  ACK_TIMEOUT_MS,
  HELPER_PARENT_EXIT_TIMEOUT_MS,
  INSTALLER_TIMEOUT_MS,
  OFFICIAL_UPDATE_APP_ID,
  OFFICIAL_UPDATE_CHANNEL,
  UPDATE_FILES,
  type UpdateHelperManifest,
} from '../protocol.ts'
import type { AppUpdateTransaction } from '../types.ts'
import { finalFailure } from './failures.ts'

const BUILD_COMMIT = /^[0-9a-f]{40}$/i
const BACKUP_DISK_SAFETY_BYTES = 67_108_864

const invalid = (message: string) => finalFailure('UPDATE_TRANSACTION_INVALID', message)

/** The journal proves only that a record is one of an attempt. Whatever the helper acts on is proven here. */
export function assertTransactionForHelper(
  transaction: AppUpdateTransaction,
  attemptId: string,
  attemptFolder: string,
): AppUpdateTransaction {
  const record = asRecord(transaction)
  const expected = asRecord(record.expected)
  const isComplete =
    record.schemaVersion === 1 &&
    record.attemptId === attemptId &&
    record.appId === OFFICIAL_UPDATE_APP_ID &&
    expected.channel === OFFICIAL_UPDATE_CHANNEL &&
    matches(expected.buildCommit, BUILD_COMMIT) &&
    isAbsolute(asText(record.installRoot)) &&
    isSingleName(asText(record.targetExeName)) &&
    matches(asRecord(record.candidate).sha256, SHA256_PATTERN)
  if (!isComplete) throw invalid('更新事务身份不完整，当前版本不会退出。')

  const ack = asRecord(record.ack)
  const ackPath = asText(ack.path)
  const liesInFolder = isAbsolute(ackPath) && samePath(ackPath, join(attemptFolder, basename(ackPath)))
  if (!liesInFolder || ack.timeoutMs !== ACK_TIMEOUT_MS) throw invalid('更新回执路径不安全。')
  return transaction
}

export function createHelperManifest(
  transaction: AppUpdateTransaction,
  attemptFolder: string,
  installer: Pick<UpdateHelperManifest['installer'], 'path' | 'sha256' | 'sizeBytes'>,
): UpdateHelperManifest {
  const { ack, appId, attemptId, expected, fromVersion, installRoot, targetExeName, toVersion } = transaction
  const pathOf = (file: keyof typeof UPDATE_FILES) => resolveInside(attemptFolder, UPDATE_FILES[file])
  return {
    schemaVersion: 1,
    accepted: { path: pathOf('accepted') },
    ack: { path: ack.path, timeoutMs: ack.timeoutMs, token: ack.token },
    appId,
    attemptId,
    backup: { minimumFreeBytes: BACKUP_DISK_SAFETY_BYTES, path: pathOf('backup') },
    expected: { buildCommit: expected.buildCommit, channel: expected.channel },
    fromVersion,
    handoff: {
      path: pathOf('handoff'),
      timeoutMs: HELPER_PARENT_EXIT_TIMEOUT_MS,
      token: randomBytes(32).toString('base64url'),
    },
    installRoot,
    installer: {
      path: installer.path,
      sha256: installer.sha256,
      sizeBytes: installer.sizeBytes,
      timeoutMs: INSTALLER_TIMEOUT_MS,
    },
    outcome: { path: pathOf('outcome') },
    parent: {
      exePath: join(installRoot, targetExeName),
      exitTimeoutMs: HELPER_PARENT_EXIT_TIMEOUT_MS,
      pid: process.pid,
    },
    ready: { path: pathOf('ready') },
    recovery: {
      readyPath: pathOf('recoveryReady'),
      runOnceEnabled: true,
      runOnceName: `TessaryCorveluneUpdateRecovery-${attemptId}`,
      statePath: pathOf('recoveryState'),
    },
    targetExeName,
    toVersion,
    transactionPath: pathOf('transaction'),
  }
}
