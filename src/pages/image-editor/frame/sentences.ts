/*
 * Turns a failure into a sentence that can be shown to the user. sentenceOf looks up the failure's
 * code in the exact table, then among the families, and then falls back to a general sentence. A
 * failure without a code, such as a refused save, is shown in its own words if these contain
 * Chinese characters. isCanceled picks out cancellations, which have no sentence in the table.
 */
import { errorCode, errorMessage } from '#shared/kit/errors.ts'

/** The application names its failures to the frame by codes only; these are the user's words for them. */
const SENTENCES: Readonly<Record<string, string>> = {
  EDITOR_JOB_BUSY: '上一步处理还没有结束，请稍候再试。',
  EDITOR_JOB_MEMORY_LIMIT: '内存暂时不足，请关闭其他编辑窗口或缩小图片后再试。',
  EDITOR_JOB_TIMEOUT: '处理时间过长，已停止。请缩小选区或图片后再试。',
  EDITOR_JOB_OWNER: '编辑连接已失效。请导出需要的图片，然后重新打开编辑器。',
  EDITOR_JOB_RESULT_INVALID: '处理结果不完整，图层保持不变。',
  EDITOR_JOB_INVALID: '这项处理的参数超出范围，图层保持不变。',
  EDITOR_JOB_WORK_LIMIT: '标记的区域太大，请分几次修复。',
  EDITOR_JOB_NO_DONOR: '标记以外没有足够的画面可供修复，请缩小标记的区域。',
  EDITOR_JOB_MODEL_MISSING: '抠图组件不完整，请修复或更新应用。',
  EDITOR_JOB_MODEL_INVALID: '抠图组件无法校验，请修复或更新应用。',
  EDITOR_JOB_RUNTIME_UNAVAILABLE: '图片处理组件无法启动，请修复或更新应用。',
  EDITOR_JOB_SEGMENTATION_FAILED: '没有分出主体，请调整方框，或用笔标出要保留和去除的部分。',
  EDITOR_JOB_PROCESSING_FAILED: '图片处理没有完成，图层保持不变。',
  EDITOR_FILE_BUSY: '请先完成当前文件选择。',
  EDITOR_FILE_SIZE: '文件为空或超过大小限制：图片32MB，配置文件4MB。',
  EDITOR_FILE_ICC_INVALID: '请选择有效的CMYK配置文件。',
  EDITOR_FILE_UNSUPPORTED: '文件格式不受支持，AI文件需包含PDF兼容内容。',
  EDITOR_FILE_ACCESS: '没有权限读取该文件。',
  EDITOR_FILE_MISSING: '文件不存在或已被移动。',
  EDITOR_FILE_READ: '文件无法读取。',
  EDITOR_FORMAT_BUSY: '上一个文件还在转换，请稍候再试。',
  EDITOR_FORMAT_INVALID: '这张图片不能转换成所选的格式。',
  EDITOR_FORMAT_PROTOCOL: '这个文件不能转换，它可能已损坏或尺寸过大。',
  EDITOR_FORMAT_LIMIT: '图片太大：文件最多32MB，画面最多约2500万像素。',
  EDITOR_FORMAT_OWNER: '编辑连接已失效。请重新打开编辑器。',
  EDITOR_FORMAT_RUNTIME: '图像格式组件无法使用，请修复或更新应用。',
  EDITOR_FORMAT_TIMEOUT: '转换时间过长，已停止。原文件保持不变。',
  EDITOR_FORMAT_RESULT: '转换结果不完整，未使用。',
  EDITOR_FORMAT_DECODE: '图片无法解码，文件可能已损坏。',
  EDITOR_FORMAT_PROFILE: '图片的颜色配置文件无法使用。',
  EDITOR_FORMAT_ORIENTATION: '图片的方向信息无效。',
  EDITOR_FORMAT_PAGES: '这个TIFF文件有多页，请先拆成单页。',
  EDITOR_FORMAT_ENCODE: '图片无法编码成所选的格式。',
  EDITOR_PSD_LIMIT: 'PSD太大：文件最多32MB，最多256个图层，全部图层合计约1亿像素。',
  EDITOR_PDF_LIMIT: 'PDF太大：文件最多32MB，最多1000页。',
  EDITOR_PDF_ENCRYPTED: '这个PDF有密码，请先取消密码保护。',
  EDITOR_EXPORT_INVALID: '文件名或图片不适合导出。文件名不能包含斜线，图片最大32MB。',
  EDITOR_EXPORT_BUSY: '请先完成当前导出。',
  EDITOR_EXPORT_OWNER: '编辑连接已失效，图片未导出。',
  EDITOR_EXPORT_PATH: '请选择有效的导出位置。',
  EDITOR_EXPORT_ACCESS: '没有权限写入这个位置，请换一个文件夹。',
  EDITOR_EXPORT_WRITE: '文件没有写入，请检查磁盘空间后再试。',
  EDITOR_CLIPBOARD_SIZE: '图片超过32MB，不能通过剪贴板传递。',
  EDITOR_CLIPBOARD_BUSY: '剪贴板正在使用，请稍候再试。',
  EDITOR_CLIPBOARD_OWNER: '编辑连接已失效。请重新打开编辑器。',
  EDITOR_CLIPBOARD_READ_FAILED: '剪贴板无法读取。',
  EDITOR_CLIPBOARD_WRITE_FAILED: '图片没有复制到剪贴板。',
  EDITOR_CLIPBOARD_INVALID: '剪贴板里的图片不能使用。',
  EDITOR_BRUSH_BUSY: '笔刷预设正在保存，请稍候再试。',
  EDITOR_BRUSH_INVALID: '笔刷设置无效或超过限制。',
  EDITOR_BRUSH_OWNER: '编辑连接已失效。请重新打开编辑器。',
  EDITOR_BRUSH_STALE: '笔刷预设已在别处改动，请重新打开编辑器。',
  EDITOR_BRUSH_READ: '笔刷预设无法读取，原记录已保留。',
  EDITOR_BRUSH_WRITE: '笔刷预设保存失败，原记录已保留。',
}

/**
 * Asked only after SENTENCES, so EDITOR_PDF_ENCRYPTED keeps its own sentence while an unlisted
 * EDITOR_PDF_ code gets the general one for PDF files. The first match wins.
 */
const FAMILIES: readonly (readonly [RegExp, string])[] = [
  [/^EDITOR_PSD_/, 'PSD文件没有处理完成，它可能已损坏或使用了不支持的内容。'],
  [/^EDITOR_PDF_/, 'PDF文件没有处理完成，它可能已损坏。'],
]

/**
 * Tells a sentence written for the user from a technical message in another script. One Han
 * character is enough.
 */
const HAN = /\p{Script=Han}/u

/**
 * Anchored at both ends, so it accepts just EDITOR_JOB_CANCELED and EDITOR_FORMAT_CANCELED; a
 * failure without a code counts as not cancelled.
 */
export function isCanceled(failure: unknown): boolean {
  return /^EDITOR_(?:JOB|FORMAT)_CANCELED$/.test(errorCode(failure) ?? '')
}

export function sentenceOf(failure: unknown, fallback = '没有完成，图层保持不变。'): string {
  const code = errorCode(failure)
  // Once there is a code, the failure's message is not looked at, even when neither table knows
  // the code.
  if (code) return SENTENCES[code] ?? FAMILIES.find(([family]) => family.test(code))?.[1] ?? fallback
  const message = errorMessage(failure)
  return HAN.test(message) ? message : fallback
}
