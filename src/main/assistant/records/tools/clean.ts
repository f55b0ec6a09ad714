/*
 * Turns what a tool hands back into a frozen JSON record whose status, effects and references
 * agree, or throws HARNESS_TOOL_INVALID. Both cleaners freeze first and then check the very record
 * they return. A rejected preparation becomes an outcome through `rejectedPreparationOutcome`,
 * which runs the outcome cleaner over its own result.
 */
import { frozenJsonClone } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { isPlainObject, matches, matching, oneOf, type Fail } from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { HarnessToolOutcome, HarnessToolPreparation, ToolRisk } from './types.ts'

const PREPARATION_STATUSES = ['ready', 'rejected', 'confirmation-required', 'uncertain'] as const
const OUTCOME_STATUSES = ['completed', 'rejected', 'uncertain'] as const
const EFFECTS = ['none', 'committed', 'unknown'] as const
const IDENTIFIER = /^[A-Za-z0-9._:-]{1,160}$/
/**
 * 160 characters at most, the first a capital: `A_1` fits, `Lower` does not.
 */
export const REASON_CODE = /^[A-Z][A-Z0-9_]{0,159}$/
const REJECTED_TEXT = '参数未通过校验。'

export const failTool: Fail = () => {
  throw codedError('HARNESS_TOOL_INVALID')
}

export const isHarnessIdentifier = (value: unknown): value is string => matches(value, IDENTIFIER)
export const harnessIdentifier = (value: unknown): string => matching(value, IDENTIFIER, failTool)

/** A deeply frozen copy; what was checked before is given back as it is. */
export function frozenToolData(value: unknown): unknown {
  try {
    return frozenJsonClone(value)
  } catch {
    return failTool()
  }
}

function toolRecord(value: unknown): UnknownRecord {
  const record = frozenToolData(value)
  // An array or a bare string can be good JSON too, so the shape is tested after the copy.
  return isPlainObject(record) ? record : failTool()
}

/** Without a risk, a ready preparation may lack the reference to its confirmation. */
export function cleanHarnessToolPreparation(value: unknown, risk?: ToolRisk): HarnessToolPreparation {
  const prepared = toolRecord(value)
  const status = oneOf(prepared.status, PREPARATION_STATUSES, failTool)
  if (status === 'ready') {
    harnessIdentifier(prepared.executionRef)
    // A paid or destructive tool must name its confirmation. For any other risk the reference may
    // be absent, but a malformed one is still refused.
    const needsConfirmation = risk === 'paid' || risk === 'destructive'
    if (needsConfirmation || prepared.confirmationRef !== undefined) harnessIdentifier(prepared.confirmationRef)
  }
  if (status === 'rejected') {
    // Missing effects fail as well: a refusal has to say `none` itself.
    if (prepared.effects !== 'none') failTool()
    if (prepared.content !== undefined && typeof prepared.content !== 'string') failTool()
  }
  return prepared as HarnessToolPreparation
}

export function cleanHarnessToolOutcome(value: unknown): HarnessToolOutcome {
  const outcome = toolRecord(value)
  const status = oneOf(outcome.status, OUTCOME_STATUSES, failTool)
  const effects = oneOf(outcome.effects, EFFECTS, failTool)
  if (typeof outcome.content !== 'string') failTool()
  if (status === 'rejected' && effects !== 'none') failTool()
  if (status === 'completed' && effects === 'unknown') failTool()
  // A completed call needs its receipt. An uncertain one may lack it, yet an empty string counts
  // as given and fails the pattern.
  if (status === 'completed' || outcome.receiptRef !== undefined) harnessIdentifier(outcome.receiptRef)
  return outcome as HarnessToolOutcome
}

export const isRejectedWithoutEffect = (record: HarnessToolPreparation | HarnessToolOutcome | undefined): boolean =>
  record?.status === 'rejected' && record.effects === 'none'

export function rejectedPreparationOutcome(prepared: HarnessToolPreparation, includeReason = true): HarnessToolOutcome {
  if (!isRejectedWithoutEffect(prepared)) failTool()
  const { content, reasonCode } = prepared
  // Empty content gets the standard text just as missing content does, and a reason that is no
  // code is dropped without an error.
  return cleanHarnessToolOutcome({
    status: 'rejected',
    effects: 'none',
    content: content || REJECTED_TEXT,
    ...(includeReason && matches(reasonCode, REASON_CODE) && { reasonCode }),
  })
}
