/*
 * Builds a complete update transaction for tests; a change replaces a whole top-level field, so a
 * test that changes ack has to give path, timeoutMs and token together.
 */
import type { AppUpdateTransaction } from '../types.ts'

/** An attempt as it is recorded, from 1.2.2 to 1.2.3, with whatever a test changes. */
export function updateTransaction(changes: Partial<AppUpdateTransaction> = {}): AppUpdateTransaction {
  // Shared by candidate and expected, which therefore name the same build unless a test replaces
  // one of them.
  const buildCommit = 'c'.repeat(40)
  // Read once, so that createdAt and updatedAt are equal.
  const time = new Date().toISOString()
  return {
    schemaVersion: 1,
    attemptId: 'attempt-1',
    appId: 'tessary_corvelune',
    channel: 'unified',
    platform: 'win32',
    fromVersion: '1.2.2',
    toVersion: '1.2.3',
    installRoot: '/program',
    targetExeName: 'Tessary Hub.exe',
    candidate: {
      buildCommit,
      downloadUrl: 'https://download.nimbrel.example/setup.exe',
      latestVersion: '1.2.3',
      sha256: 'a'.repeat(64),
      signatureStatus: 'unsigned',
    },
    expected: { buildCommit, channel: 'unified' },
    ack: { path: '/attempt/ready-ack.json', timeoutMs: 120_000, token: 't'.repeat(43) },
    download: { transferredBytes: 0, resumed: false, retryCount: 0 },
    phase: 'discovered',
    error: null,
    createdAt: time,
    updatedAt: time,
    ...changes,
  }
}
