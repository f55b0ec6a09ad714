/*
 * Reads what a run reports about its activities and about the media of its messages, and turns an
 * activity into the words to show. Both readers copy and freeze each row, refuse the whole list on
 * the first fault, and use an error code of their own. Wording comes from the phase table, with
 * the activity's label worked in.
 */
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, type Fail, list, matching, oneOf, safeInteger, text } from '#shared/kit/records.ts'
import { ACTIVITY_PHASES, type ActivityPhase, type PhaseCopy } from './activity-phases.ts'
import { ACTIVITY_ID } from './fields.ts'
import { MAX_ORDINAL } from './public-progress.ts'

export const MAX_ACTIVITIES = 64

const PHASES = Object.keys(ACTIVITY_PHASES) as ActivityPhase[]

/** One thing that a run does. */
export interface MainActivity {
  readonly id: string
  readonly ordinal: number
  readonly phase: ActivityPhase
  readonly label: string
}

/** How far the media of a message are. */
export interface MediaPreparation {
  readonly messageId: string
  readonly phase: 'preparing' | 'ready' | 'failed' | 'stopped'
  readonly prepared: number
  readonly total: number
}

const fail: Fail = () => {
  throw codedError('MAIN_ACTIVITIES_INVALID')
}
const preparationFails: Fail = () => {
  throw codedError('MAIN_MEDIA_PREPARATIONS_INVALID')
}

export function clean(value: unknown): readonly MainActivity[] {
  let lastOrdinal = 0
  const activities = list(
    value,
    { max: MAX_ACTIVITIES },
    (item): MainActivity => {
      const row = exactRecord(item, ['id', 'ordinal', 'phase', 'label'], fail)
      // The last ordinal sets the next minimum, so ordinals rise strictly from 1 but may skip:
      // after 3, a 7 passes and another 3 fails.
      lastOrdinal = safeInteger(row.ordinal, { min: lastOrdinal + 1, max: MAX_ORDINAL }, fail)
      return Object.freeze({
        id: matching(row.id, ACTIVITY_ID, fail),
        ordinal: lastOrdinal,
        phase: oneOf(row.phase, PHASES, fail),
        label: text(row.label, { maxLength: 120, allowEmpty: true, noControls: true }, fail),
      })
    },
    fail,
  )
  return new Set(activities.map(({ id }) => id)).size === activities.length ? activities : fail()
}

export function describe({ phase, label }: MainActivity): PhaseCopy {
  const copy = ACTIVITY_PHASES[phase]
  if (label === '') return copy
  // For 'found' the label says it all, as in '3 个节点'. Elsewhere it follows the phase's summary:
  // 'media-reading' with '海' gives '模型正在查看素材 · 海'. The spread leaves the shared table entry
  // untouched.
  return { ...copy, summary: phase === 'found' ? label : `${copy.summary} · ${label}` }
}

export function cleanMediaPreparations(value: unknown): readonly MediaPreparation[] {
  const rows = list(
    value,
    { max: 8 },
    (item): MediaPreparation => {
      const row = exactRecord(item, ['messageId', 'phase', 'prepared', 'total'], preparationFails)
      const phase = oneOf(row.phase, ['preparing', 'ready', 'failed', 'stopped'], preparationFails)
      const total = safeInteger(row.total, { min: 1, max: 4 }, preparationFails)
      // Ready means all prepared: with a total of 2, only 2 passes. The other phases accept 0 to
      // 2.
      const min = phase === 'ready' ? total : 0
      return Object.freeze({
        messageId: text(row.messageId, { maxLength: 128, noControls: true }, preparationFails),
        phase,
        prepared: safeInteger(row.prepared, { min, max: total }, preparationFails),
        total,
      })
    },
    preparationFails,
  )
  // A message has at most one row.
  return new Set(rows.map(({ messageId }) => messageId)).size === rows.length ? rows : preparationFails()
}
