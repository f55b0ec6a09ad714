import type { SafeFailure } from '#shared/diagnostics/failures.ts'

const DAMAGED = '诊断记录已损坏，无法读取。反馈仍可不附诊断导出。'
const AGAIN = '导出没有完成，请重试。'

/** By the end of the code; every other failure is one that another try may mend. */
const SENTENCES: Readonly<Record<string, string>> = {
  AUTHORITY_BUSY: '画布正在保存或生成，请稍后再导出诊断。',
  AUTHORITY_STALE: '画布在导出时有变化，请稍后重试。',
  BUILD_METADATA_UNAVAILABLE: '无法确认程序版本，不能导出。请重新安装程序。',
  BUSY: '上一次导出还没有完成，请稍候。',
  CAPTURE_EXPIRED: '导出等待太久，请重试。',
  EXPORT_FAILED: '文件没有写入，请检查磁盘空间和文件夹权限后重试。',
  FEEDBACK_ATTACHMENT_INVALID: '诊断记录太大，不能附在反馈里。',
  FEEDBACK_INVALID: '反馈内容不符合要求，请检查时间、描述和复现步骤。',
  FEEDBACK_READBACK_FAILED: '反馈包写入后核对不一致，请检查磁盘后重试。',
  GENERATION_DISCLOSURE_REQUIRED: '请先同意包含云端任务编号。',
  LEDGER_INVALID: DAMAGED,
  SCHEMA_INVALID: DAMAGED,
  SECRET_CHANGED: DAMAGED,
  SECRET_INVALID: DAMAGED,
  STORAGE_UNSAFE: DAMAGED,
}

export const diagnosticsSentence = ({ errorCode }: SafeFailure): string =>
  SENTENCES[errorCode.replace('SAFE_DIAGNOSTICS_', '')] ?? AGAIN

/** The answer of an export that went well; a failure is thrown with its sentence. */
export function exported<Answer extends { readonly ok: boolean }>(
  answer: Answer,
): Exclude<Answer, { readonly ok: false }> {
  if (!answer.ok) throw new Error(diagnosticsSentence(answer as unknown as SafeFailure))
  return answer as Exclude<Answer, { readonly ok: false }>
}

/** What the user does with an archive next. */
export const archiveSentence = ({
  archiveName,
  revealFailed,
}: {
  readonly archiveName: string
  readonly revealFailed: boolean
}): string =>
  revealFailed
    ? `已导出“${archiveName}”。文件管理器没有打开，请按文件名查找后交给技术支持。`
    : `已导出“${archiveName}”，并在文件管理器中显示。请手动交给技术支持。`
