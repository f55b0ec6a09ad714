/*
 * Builds two read tools that answer with a short overview of the canvas: one that stands alone and
 * one laid over an existing graph read. Both get their behaviour from the same factory, which
 * reads the overview while a call is prepared, freezes it into the preparation and derives the
 * execution reference from its digest. Executing or recovering a call does not ask for the
 * overview again. It reads the tool source once more, checks that the kept snapshot still belongs
 * to this run, call and source, and returns the kept text. A preparation therefore has to exist
 * before either can run.
 */
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { canonicalJson, deepFreeze, digest, frozenJsonClone, type JsonObject } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asList, asRecord, isRecord } from '#shared/kit/values.ts'
import type {
  HarnessPrepareInput,
  HarnessToolDefinition,
  HarnessToolInput,
  HarnessToolOutcome,
  HarnessToolPreparation,
} from '#main/assistant/records/tools/types.ts'
import type { HarnessToolSource } from '../../kernel/tool-source.ts'
import type { CanvasAppDomain } from '../types.ts'
import { type CanvasOverviewText, projectOverview } from './canvas-overview.ts'

// A short look at the whole canvas. It is taken once, while the call is prepared, and kept with the call.

export interface OverviewNeeds {
  readonly scope: RunScope
  readonly sourceReader: HarnessToolSource
  readonly readOverview: CanvasAppDomain['readOverview']
}

interface Kept {
  readonly overview: CanvasOverviewText
}

/** How one tool keeps its overviews. */
interface OverviewForm<Snapshot extends Kept> {
  readonly toolName: string
  readonly asks: (args: unknown) => boolean
  /**
   * Key under which the snapshot lies in the preparation. The wrapped graph tool is told apart by
   * this key being absent, so its own preparations must not use it.
   */
  readonly field: string
  /**
   * Goes into the digest with the snapshot. Changing it changes the references, and preparations
   * already kept would no longer match theirs.
   */
  readonly domain: string
  readonly prefix: string
  /**
   * Must give the same result for the same input: the check builds the snapshot a second time and
   * compares. A clock reading or random value in here would make the check fail.
   */
  readonly make: (source: ToolSource, localTurnId: string, overview: CanvasOverviewText) => Snapshot
  /**
   * A later read looks up its source by the turn stored in the snapshot, not by the newest turn of
   * the run.
   */
  readonly turnOf: (snapshot: Snapshot) => string
  readonly invalidText: string
  /**
   * Thrown when a kept snapshot is absent or does not fit its call. Bad arguments give a rejection
   * with `invalidText` instead.
   */
  readonly bindingCode: string
}

const rejected = (content: string): HarnessToolPreparation => ({ status: 'rejected', effects: 'none', content })

function createOverviewReads<Snapshot extends Kept>(form: OverviewForm<Snapshot>, needs: OverviewNeeds) {
  const { scope, sourceReader, readOverview } = needs
  const { toolName, asks, field, domain, prefix, make, turnOf, invalidText, bindingCode } = form
  // Undefined both without a preparation and without the field. The cast checks nothing; the shape
  // is tested when `outcomeOf` rebuilds the snapshot.
  const snapshotOf = (prepared: HarnessToolPreparation | undefined) =>
    prepared?.[field] as unknown as Snapshot | undefined
  const refOf = (snapshot: Snapshot) => `${prefix}-${digest(domain, snapshot)}`

  // Serves `read` for its result and `prepare` just for its throw, so a repeated preparation
  // passes the same test as an execution.
  function outcomeOf(
    { taskId, call }: Pick<HarnessToolInput, 'taskId' | 'call'>,
    prepared: HarnessToolPreparation,
    source: ToolSource,
  ): HarnessToolOutcome {
    const snapshot = snapshotOf(prepared)
    // The test for undefined comes first because later terms read `snapshot.overview`. The
    // snapshot is rebuilt from the source just read plus the kept overview, so a changed source,
    // turn or extra member shows up as different canonical JSON.
    const isOwn =
      snapshot !== undefined &&
      taskId === scope.runId &&
      call.name === toolName &&
      asks(call.args) &&
      source.toolName === toolName &&
      canonicalJson(source.scope) === canonicalJson(scope) &&
      canonicalJson(make(source, source.localTurnId, snapshot.overview)) === canonicalJson(snapshot) &&
      prepared.executionRef === refOf(snapshot)
    if (!isOwn) throw codedError(bindingCode)
    const content = canonicalJson(snapshot.overview)
    // Equal to `prepared.executionRef`, which was compared just above.
    return { status: 'completed', effects: 'none', receiptRef: refOf(snapshot), content }
  }

  return {
    isKept: (prepared: HarnessToolPreparation) => snapshotOf(prepared) !== undefined,
    async prepare({ taskId, call, state, signal }: HarnessPrepareInput): Promise<HarnessToolPreparation> {
      // Wrong task, tool or arguments end here, before the source or the canvas is read.
      if (taskId !== scope.runId || call.name !== toolName || !asks(call.args)) return rejected(invalidText)
      // Needs at least one turn in the state; the newest is taken as the one this call belongs to.
      const localTurnId = state.turns.at(-1)!.id
      const source = await sourceReader.read({ scope, localTurnId, toolCallId: call.id })
      const known = state.toolCalls[call.id]?.prepared
      // Preparing the same call twice returns the first preparation, so its overview stays that of
      // the first moment even if the canvas has changed since. A kept snapshot that does not fit
      // throws instead of being replaced.
      if (known && snapshotOf(known)) {
        outcomeOf({ taskId, call }, known, source)
        return known
      }
      const overview = projectOverview(await readOverview(scope, source))
      // Looked at after the wait for the overview, so a call stopped meanwhile leaves no snapshot
      // behind.
      if (signal.aborted) return rejected('读取已停止。')
      const snapshot = deepFreeze(make(source, localTurnId, overview))
      return { status: 'ready', executionRef: refOf(snapshot), [field]: snapshot as unknown as JsonObject }
    },
    async read(input: HarnessToolInput, mode: 'readStarted' | 'readForRecovery'): Promise<HarnessToolOutcome> {
      const snapshot = snapshotOf(input.prepared)
      // Has to come before `turnOf`, which reads members of the snapshot.
      if (!snapshot) throw codedError(bindingCode)
      const key = { scope, localTurnId: turnOf(snapshot), toolCallId: input.call.id }
      return outcomeOf(input, input.prepared, await sourceReader[mode](key))
    },
  }
}

const hasExactly = (value: unknown, members: Readonly<Record<string, string>>): boolean => {
  // Compares whole values, so for the members `{ kind: 'overview' }` an added `limit: 5` fails
  // just as `{}` does.
  const args = orNull(() => frozenJsonClone(value))
  return isRecord(args) && canonicalJson(args) === canonicalJson(members)
}

/** Of the runs whose graph reads have no overview of their own. */
export function createHarnessCanvasReadTool(needs: OverviewNeeds): HarnessToolDefinition {
  const toolName = 'canvas_read_context'
  const asks = (args: unknown) => hasExactly(args, {})
  const reads = createOverviewReads(
    {
      toolName,
      asks,
      field: 'readSnapshot',
      domain: 'main-canvas-read-v1',
      prefix: 'read',
      // Keeps the digest of the source and the run's scope, not the source itself, so the turn
      // needs a member of its own for `turnOf`.
      make: ({ sourceDigest }, localTurnId, overview) => ({
        sourceDigest,
        sourceScope: needs.scope,
        localTurnId,
        overview,
      }),
      turnOf: ({ localTurnId }) => localTurnId,
      invalidText: '读取参数无效，尚未操作画布。',
      bindingCode: 'HARNESS_CANVAS_READ_BINDING',
    },
    needs,
  )
  return Object.freeze<HarnessToolDefinition>({
    name: toolName,
    description: '读取当前画布的节点概要、名称、内容摘要与数量。不会修改画布，也不会读取图片、视频或音频的实际内容。',
    risk: 'read',
    parameters: { type: 'object', properties: {}, additionalProperties: false },
    validateArguments: asks,
    prepare: reads.prepare,
    execute: (input) => reads.read(input, 'readStarted'),
    recover: (input) => reads.read(input, 'readForRecovery'),
  })
}

const OVERVIEW_SCHEMA = 'assistant-main-graph-overview-v1'
const GRAPH_DESCRIPTION =
  '读取画布概要或分页查询节点、编组和连接。kind=overview读取有界概要；nodes/groups/connections保留原分页和引用。概要不是实际媒体识别。'

/** The graph read also gives the short look. */
export function withGraphOverview<Tool extends HarnessToolDefinition>({
  tool,
  ...needs
}: OverviewNeeds & { readonly tool: Tool }): Tool {
  const toolName = 'canvas_read_graph'
  // Fails while the tools are being built: the name is also what `prepare` and the snapshot check
  // compare calls and sources with.
  if (tool.name !== toolName) throw codedError('HARNESS_GRAPH_OVERVIEW_TOOL')
  const asks = (args: unknown) => hasExactly(args, { kind: 'overview' })
  const reads = createOverviewReads(
    {
      toolName,
      asks,
      field: 'overviewSnapshot',
      domain: OVERVIEW_SCHEMA,
      prefix: 'overview',
      // Here the whole source is kept, and the turn is read back from it.
      make: (source, _turn, overview) => ({ schema: OVERVIEW_SCHEMA, source, overview }),
      turnOf: ({ source }) => source.localTurnId,
      invalidText: '画布读取参数无效。',
      bindingCode: 'HARNESS_GRAPH_OVERVIEW_BINDING',
    },
    needs,
  )
  const { properties, oneOf } = tool.parameters
  const kind = asRecord(asRecord(properties).kind)
  const kinds = asList(kind.enum)
  // Forms that require `kind` are narrowed to the old kinds. `oneOf` wants exactly one match:
  // without this, `{ kind: 'overview' }` could fit an old form as well as the new one and be
  // refused.
  const forms = asList(oneOf).map((form) =>
    asList(asRecord(form).required).includes('kind')
      ? { ...asRecord(form), properties: { kind: { enum: kinds } } }
      : form,
  )
  // One required member and at most one in total: the same set of arguments that `asks` accepts.
  const overviewForm = { required: ['kind'], properties: { kind: { enum: ['overview'] } }, maxProperties: 1 }
  return Object.freeze<Tool>({
    ...tool,
    description: GRAPH_DESCRIPTION,
    parameters: {
      ...tool.parameters,
      properties: { ...asRecord(properties), kind: { ...kind, enum: ['overview', ...kinds] } },
      oneOf: [...forms, overviewForm],
    } as unknown as JsonObject,
    validateArguments: (args) => asks(args) || tool.validateArguments(args),
    // Before preparation the arguments choose the path. Afterwards the kept snapshot does, so a
    // call finishes with the tool that prepared it.
    prepare: (input) => (asks(input.call.args) ? reads.prepare(input) : tool.prepare(input)),
    execute: (input) => (reads.isKept(input.prepared) ? reads.read(input, 'readStarted') : tool.execute(input)),
    recover: (input) => (reads.isKept(input.prepared) ? reads.read(input, 'readForRecovery') : tool.recover(input)),
  })
}
