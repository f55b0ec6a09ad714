/** Lower case and without the dot. */
export const PLAIN_TEXT_EXTENSIONS = [
  'txt',
  'md',
  'markdown',
  'csv',
  'tsv',
  'json',
  'jsonl',
  'yaml',
  'yml',
  'xml',
  'ini',
  'toml',
  'cfg',
  'conf',
  'log',
  'srt',
  'vtt',
  'ass',
  'lrc',
  'rtf',
] as const

/**
 * Any extension added to the plain-text list appears here too; docx is the only one added
 * separately.
 */
export const DOCUMENT_EXTENSIONS = [...PLAIN_TEXT_EXTENSIONS, 'docx'] as const
