import { orNull } from '#shared/kit/records.ts'
import { utf8Length } from '#primitives'
import { cleanPresentationContent, cleanPresentationLabel } from '../../../records/threads/clean-presentation.ts'

// Texts that a model puts into a thread. They have to pass here and there: the thread would refuse what was accepted.

const MAX_CONTENT_BYTES = 65_536
const MAX_LABEL_UNITS = 24
const WIDE = /[\u1100-\u11ff\u2e80-\u9fff\uac00-\ud7af\uf900-\ufaff\uff01-\uff60\uffe0-\uffe6]/

const widthOf = (text: string): number =>
  Array.from(text).reduce((units, character) => units + (WIDE.test(character) ? 2 : 1), 0)

export const isPromptContent = (value: unknown): value is string =>
  typeof value === 'string' &&
  value.trim() !== '' &&
  !value.includes('\0') &&
  utf8Length(value) <= MAX_CONTENT_BYTES &&
  orNull(() => cleanPresentationContent(value)) === value

export const isPromptLabel = (value: unknown): value is string =>
  typeof value === 'string' &&
  value !== '' &&
  widthOf(value) <= MAX_LABEL_UNITS &&
  orNull(() => cleanPresentationLabel(value)) === value
