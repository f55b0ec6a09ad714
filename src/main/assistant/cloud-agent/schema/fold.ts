import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { atOnce, givingWay, type Steps } from '#shared/kit/steps.ts'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import type {
  FoldPrefixCache,
  FoldState,
  ProviderProcessRunState,
  ProviderStartDescriptor,
  RecordFamily,
} from '../types.ts'
import { fail, isRunStoreFault } from './fields.ts'
import { type Apply, RUN_RECORDS } from './run-records.ts'
import { emptyState, publicState } from './run-state.ts'
import { TOOL_RECORDS } from './tool-records.ts'

type Records = readonly JournalRecord[]

export interface FoldContext {
  readonly scope: RunScope
  readonly generation: number
  readonly families: readonly RecordFamily[]
  readonly foldPrefixCache?: FoldPrefixCache
  readonly startDescriptor?: ProviderStartDescriptor
}

const OWN_RECORDS = new Map<string, Apply>(Object.entries({ ...RUN_RECORDS, ...TOOL_RECORDS }))

function* applyRecord(
  state: FoldState,
  record: JournalRecord,
  prior: () => Records,
  context: FoldContext,
): Steps<void> {
  const { scope, families, startDescriptor } = context
  const apply = OWN_RECORDS.get(record.kind)
  try {
    if (apply) return apply(state, record, scope)
    for (const { foldRecord } of families) {
      const applied = foldRecord?.(state, record, scope, prior, startDescriptor)
      if (typeof applied === 'object' ? yield* applied : applied) return
    }
  } catch (error) {
    const isOurs = isRunStoreFault(error, 'TAIL_INVALID') || (!apply && isRunStoreFault(error))
    if (isOurs) throw error
    fail('TAIL_INVALID', `provider process record ${record.kind} is invalid`, error)
  }
  fail('TAIL_INVALID', `provider process record ${record.kind} is unknown`)
}

function* foldFrom(records: Records, startIndex: number, state: FoldState, context: FoldContext): Steps<void> {
  for (let index = startIndex; index < records.length; index += 1) {
    yield* applyRecord(state, records[index]!, () => records.slice(0, index), context)
    yield
  }
}

/** The state after the records, as a copy that is the caller's own. */
function* foldState(records: Records, context: FoldContext): Steps<FoldState> {
  const cache = context.foldPrefixCache
  const { startIndex, state = emptyState(context.generation) } = cache?.begin(records) ?? { startIndex: 0 }
  yield* foldFrom(records, startIndex, state, context)
  cache?.finish(records, state, startIndex)
  return state
}

/** What the journal of one generation says of its run. A record that does not fit makes the whole journal unreadable. */
export function fold(records: Records, context: FoldContext, includePrivate = false): ProviderProcessRunState {
  return publicState(atOnce(foldState(records, context)), includePrivate, context.families)
}

/** The same, beside everything else that the main process does: a large journal takes long the first time. */
export async function foldGivingWay(
  records: Records,
  context: FoldContext,
  includePrivate: boolean,
): Promise<ProviderProcessRunState> {
  return publicState(await givingWay(foldState(records, context)), includePrivate, context.families)
}

/** Throws when the new records would make the journal unreadable. */
export function assertFolds(records: Records, added: Records, context: FoldContext): void {
  atOnce(foldFrom([...records, ...added], records.length, atOnce(foldState(records, context)), context))
}
