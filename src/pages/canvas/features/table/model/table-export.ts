/*
 * Writes a table as CSV or Markdown text and passes it to a save function, by default the one of
 * the desktop bridge. The request is built from normalized content, and the answer is mapped to
 * saved, canceled or error. Failures come back as outcomes, so callers need no catch of their own.
 */
import type { SaveAnswer, SaveTextRequest } from '#shared/bridge/user-files.ts'
import { normalizeTableContent } from '#shared/canvas/table/table-data.ts'
import { formatTableCsv, formatTableMarkdown, tableExportFileName } from '#shared/canvas/table/table-text.ts'
import { orNull } from '#shared/kit/records.ts'
import { desktop } from '#pages/bridge/desktop.ts'

export type TableExportFormat = 'csv' | 'markdown'

export type TableExportOutcome =
  | { readonly status: 'saved'; readonly filePath: string }
  | { readonly status: 'canceled' }
  | { readonly status: 'error'; readonly message: string }

/**
 * The first extension of each format is the default one and also ends the suggested file name.
 */
const FORMATS = {
  csv: { write: formatTableCsv, name: 'CSV 表格', extensions: ['csv'] },
  markdown: { write: formatTableMarkdown, name: 'Markdown 表格', extensions: ['md', 'markdown'] },
} as const

export function buildTableExportRequest(content: unknown, format: TableExportFormat): SaveTextRequest {
  const table = normalizeTableContent(content)
  const { write, name, extensions } = FORMATS[format]
  return {
    content: write(table),
    defaultExtension: extensions[0],
    filters: [{ extensions: [...extensions], name }],
    suggestedFileName: tableExportFileName(table, extensions[0]),
  }
}

/**
 * Leaving out save, or passing undefined, selects the desktop function; where there is none, the
 * outcome is an error.
 */
export async function exportTableFile(
  content: unknown,
  format: TableExportFormat,
  save: ((request: SaveTextRequest) => Promise<SaveAnswer>) | undefined = orNull(desktop)?.saveTextFileAs,
): Promise<TableExportOutcome> {
  if (!save) return { status: 'error', message: '当前环境不能导出表格' }
  try {
    const answer = await save(buildTableExportRequest(content, format))
    if (answer.ok) return { status: 'saved', filePath: answer.filePath }
    // An empty error text also falls back to the general message.
    return answer.canceled ? { status: 'canceled' } : { status: 'error', message: answer.error || '表格导出失败' }
  } catch (error) {
    // Covers errors from building the request as well as from saving.
    return { status: 'error', message: error instanceof Error ? error.message : String(error) }
  }
}
