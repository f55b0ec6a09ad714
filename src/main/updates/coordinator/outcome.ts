/*
 * Turns the record that the update helper leaves on disk into the phase and error with which an
 * attempt ends. The file is looked for in the attempt's own folder, checked against the
 * transaction and cut down to status and reason code, which then select an entry in a fixed table.
 * A null on the way means that looking again is worthwhile; an AppUpdateOutcomeError means that
 * the record or its path was refused.
 */
import type { UpdatePhase } from '#shared/updates/attempt.ts'
import { matches } from '#shared/kit/records.ts'
import { asRecord, isOneOf, trimmedText } from '#shared/kit/values.ts'
import { samePath } from '#main/platform/files/paths.ts'
import { readJsonFile, resolveInside } from '../files/file-kit.ts'
import { isNotThereYet } from '../handoff/helper-answers.ts'
import { HELPER_OUTCOME_STATUSES, type HelperOutcome, UPDATE_FILES } from '../protocol.ts'
import type { AppUpdateJournal, AppUpdateTransaction, UpdateFailure } from '../types.ts'

const MAX_OUTCOME_BYTES = 32_768
/**
 * The reason code becomes the code of a recorded failure, so its form is fixed:
 * UPDATE_NOT_ACKNOWLEDGED passes, update_done does not.
 */
const HELPER_OUTCOME_REASON_PATTERN = /^UPDATE_[A-Z0-9_]+$/

export type SettledOutcome = Pick<HelperOutcome, 'reasonCode' | 'status'>

export class AppUpdateOutcomeError extends Error {
  override readonly name = 'AppUpdateOutcomeError'
  readonly code = 'UPDATE_HELPER_OUTCOME_INVALID'
  readonly retryable = false
}

/** It must belong to this very hand-off. */
export function validateHelperOutcome(value: unknown, transaction: AppUpdateTransaction): SettledOutcome {
  const outcome = asRecord(value)
  const status = trimmedText(outcome.status)
  const reasonCode = trimmedText(outcome.reasonCode)
  // The id alone is not enough: a record with the right attemptId but another toVersion or
  // manifest hash is refused too.
  const isOfThisAttempt =
    outcome.schemaVersion === 1 &&
    outcome.attemptId === transaction.attemptId &&
    outcome.fromVersion === transaction.fromVersion &&
    outcome.toVersion === transaction.toVersion &&
    outcome.manifestSha256 === transaction.helper?.manifestSha256
  if (
    isOfThisAttempt &&
    isOneOf(status, HELPER_OUTCOME_STATUSES) &&
    matches(reasonCode, HELPER_OUTCOME_REASON_PATTERN)
  ) {
    return Object.freeze({ reasonCode, status })
  }
  throw new AppUpdateOutcomeError('更新恢复记录无效。')
}

/** Null while the helper has not said how the attempt ended. */
export async function readHelperOutcome(
  transaction: AppUpdateTransaction,
  journal: Pick<AppUpdateJournal, 'transactionDirectory'>,
): Promise<SettledOutcome | null> {
  const outcomePath = trimmedText(transaction.helper?.outcomePath)
  if (outcomePath === '') return null
  // The path in the transaction is only compared; the read below opens the one built here from the
  // attempt's folder.
  const expectedPath = resolveInside(journal.transactionDirectory(transaction.attemptId), UPDATE_FILES.outcome)
  if (!samePath(outcomePath, expectedPath)) throw new AppUpdateOutcomeError('更新恢复记录路径无效。')
  let content: unknown
  try {
    content = await readJsonFile(expectedPath, { maxBytes: MAX_OUTCOME_BYTES })
  } catch (cause) {
    if (isNotThereYet(cause)) return null
    throw new AppUpdateOutcomeError('更新恢复记录无法读取。', { cause })
  }
  return validateHelperOutcome(content, transaction)
}

/**
 * The Record type demands an entry for each helper status, so a new status does not compile until
 * its phase is chosen here.
 */
const TRANSITIONS: Readonly<
  Record<HelperOutcome['status'], { readonly phase: UpdatePhase; readonly error?: Omit<UpdateFailure, 'code'> }>
> = {
  committed: { phase: 'committed' },
  rolled_back: {
    phase: 'rolled_back',
    error: {
      message: '新版没有通过启动确认，已自动恢复到更新前版本。',
      nextAction: '可以稍后重试，或改用官方完整安装包。',
      retryable: true,
    },
  },
  failed_before_backup: {
    phase: 'failed',
    error: {
      message: '安全安装没有接管成功，当前版本保持不变。',
      nextAction: '确认磁盘空间充足后重试。',
      retryable: true,
    },
  },
  recovery_failed: {
    phase: 'recovery_failed',
    error: {
      message: '更新后的自动恢复没有完成。',
      nextAction: '请停止重复更新，改用官方完整安装包或联系管理员。',
      retryable: false,
    },
  },
}

/**
 * rolled_back with UPDATE_NOT_ACKNOWLEDGED gives that code with retryable true; committed gives a
 * null error whatever its reason code.
 */
export function helperOutcomeTransition({ status, reasonCode }: SettledOutcome) {
  const { phase, error } = TRANSITIONS[status]
  return Object.freeze({ phase, error: error ? Object.freeze({ code: reasonCode, ...error }) : null })
}
