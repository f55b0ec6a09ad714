/*
 * Builds the read tools of the canvas: finding nodes, reading one node and, behind a flag, listing
 * graph objects. The reading happens in `prepare`, which captures the canvas or follows a cursor
 * into an earlier read, then freezes page and capture into a snapshot identified by a digest.
 * `execute` and `recover` take no new capture; they prove through `verified` that the snapshot
 * belongs to the call and return its page. The tools of one factory call share the resolver, the
 * schema and the cache of digests.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { NODE_KINDS } from '#shared/assistant/capabilities/policy.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import {
  canonicalJson,
  deepFreeze,
  digest,
  frozenJsonClone,
  isFrozenJson,
  type JsonObject,
} from '#shared/kit/canonical-json.ts'
import { codedError, errorCode, errorMessage } from '#shared/kit/errors.ts'
import { matches, orNull } from '#shared/kit/records.ts'
import { asText, isOneOf, isRecord } from '#shared/kit/values.ts'
import type {
  HarnessPrepareInput,
  HarnessToolCall,
  HarnessToolOutcome,
  HarnessToolPreparation,
} from '#main/assistant/records/tools/types.ts'
import { type DetailArguments, readPage } from './detail-pages.ts'
import { findPage, readableOf, type Search, searchCapture } from './find-pages.ts'
import {
  isQueryText,
  isReadLimit,
  page as graphPage,
  parameters as graphParameters,
  targets,
  valid as isGraphRead,
} from './graph-pages.ts'
import { readSchemaOf } from './read-flags.ts'
import {
  type Continuation,
  createReferenceResolver,
  FIND_NODES,
  READ_NODE,
  type ReferenceResolver,
  type ResolverOptions,
} from './reference-resolver.ts'
import type {
  CaptureOptions,
  DetailRead,
  FindPage,
  GraphRead,
  HarnessQueryCapture,
  HarnessQueryDomain,
  NodeReadSnapshot,
  NodeReadTool,
  RetainedCapture,
} from './types.ts'

const READ_GRAPH = 'canvas_read_graph'
type ReadToolName = typeof FIND_NODES | typeof READ_NODE | typeof READ_GRAPH

const NODE_REF = '^node-[a-f0-9]{64}$'
const CURSOR = '^cursor-[a-f0-9]{64}$'
/**
 * Also written out in the description of `limit`, so both have to change together.
 */
const MAX_NODES = 32
const MAX_CHARACTERS = 12_000
/**
 * `FIND_WITH_CONTENT` tells the model this number, so the text must follow a change here.
 */
const MAX_DETAILS = 4

const cursorParameter = {
  type: 'string',
  pattern: CURSOR,
  description: '读取上一页返回的游标；使用游标时不再传其它参数。',
}
/**
 * `oneOf` wants exactly one match, so the first form has to exclude the cursor. Without that, a
 * lone cursor in a search would fit both forms and be refused, as a search requires no field.
 */
const formsOf = (required: readonly string[]) => [
  { ...(required.length > 0 && { required }), not: { required: ['cursor'] } },
  { required: ['cursor'], maxProperties: 1 },
]
const PARAMETERS = {
  [FIND_NODES]: {
    type: 'object',
    additionalProperties: false,
    properties: {
      query: { type: 'string', maxLength: 256 },
      kind: { type: 'string', enum: NODE_KINDS },
      limit: { type: 'integer', minimum: 1, maximum: MAX_NODES, description: '单页最多32个节点。' },
      cursor: cursorParameter,
    },
    oneOf: formsOf([]),
  },
  [READ_NODE]: {
    type: 'object',
    additionalProperties: false,
    properties: {
      nodeRef: { type: 'string', pattern: NODE_REF },
      limit: {
        type: 'integer',
        minimum: 1,
        maximum: MAX_CHARACTERS,
        description: '文字字符数或表格行数；表格最多100行。不填时采用可用默认值。',
      },
      cursor: cursorParameter,
    },
    oneOf: formsOf(['nodeRef']),
  },
  [READ_GRAPH]: graphParameters,
} as const

const FIND_WITH_CONTENT =
  '按名称、内容摘要或类型查找节点。结果中最多4个文字/表格节点附detail正文及真实行列引用，可直接用于后续任务，无须为相同内容再次读取。detail.complete为false时用canvas_read_node读取detail.nextCursor；detailAvailable=false时用nodeRef读取。多个匹配对象分别返回，不代表已替你选择。图片实际内容须canvas_read_node读取原图；名称/摘要不代表识图。'
const DESCRIPTIONS: Readonly<Record<ReadToolName, string>> = {
  [FIND_NODES]: '按名称、内容摘要或节点类型查找画布节点，返回可继续读取的节点引用。结果支持分页。',
  [READ_NODE]:
    '读取已返回节点引用对应的文字、提示词、表格和关系。图片、视频和音频的实际识别需要单独媒体能力；此工具不做媒体识别。',
  [READ_GRAPH]:
    '读取节点、分组或连接，取得编组/连线/删除所需的准确引用。kind为nodes、groups或connections；可按query筛选名称、按nodeRef/groupRef限定范围，使用cursor翻页。每次最多256个匹配对象，过大时请缩小范围。分组成员过多时可用kind=nodes和groupRef分页查看。',
}

function isValid(name: ReadToolName, value: unknown): boolean {
  // The checks run on a JSON copy, and anything that isn't a record after copying is refused
  // before its keys are looked at.
  const args = orNull(() => frozenJsonClone(value))
  if (!isRecord(args)) return false
  if (name === READ_GRAPH) return isGraphRead(args)
  const keys = Object.keys(args)
  if ('cursor' in args) return keys.length === 1 && matches(args.cursor, new RegExp(CURSOR))
  const { query, kind, limit, nodeRef } = args
  if (name === READ_NODE) {
    const hasOnly = keys.every((key) => ['nodeRef', 'limit'].includes(key))
    // Here the limit counts characters or table rows, hence a far higher maximum than for a
    // search.
    return hasOnly && matches(nodeRef, new RegExp(NODE_REF)) && isReadLimit(limit, MAX_CHARACTERS)
  }
  return (
    keys.every((key) => ['query', 'kind', 'limit'].includes(key)) &&
    isQueryText(query) &&
    (kind === undefined || isOneOf(kind, NODE_KINDS)) &&
    isReadLimit(limit, MAX_NODES)
  )
}

const rejected = (content: string, reasonCode?: string): HarnessToolPreparation => ({
  status: 'rejected',
  effects: 'none',
  content,
  ...(reasonCode && { reasonCode }),
})

const EXPLANATIONS: Readonly<Record<string, string>> = {
  CANVAS_QUERY_LIMIT: '本次读取范围过大，请使用较小的分页数量。',
  CANVAS_SAFE_PROJECTION_LIMIT: '该节点的内容暂不支持安全读取。',
}

function explain(error: unknown): HarnessToolPreparation {
  const code = errorCode(error) ?? errorMessage(error)
  // Only codes with these prefixes are passed on. Others, such as `MAIN_GRAPH_CURSOR_INVALID` or
  // the free text of an unexpected error, become `MAIN_QUERY_UNAVAILABLE`, so internal messages
  // don't reach the model.
  const isPublic = /^(HARNESS|CANVAS|ASSISTANT)_[A-Z0-9_]+$/.test(code)
  const text = EXPLANATIONS[code] ?? '本次读取未完成，请根据当前画布重新查找节点。'
  return rejected(text, isPublic ? code : 'MAIN_QUERY_UNAVAILABLE')
}

/**
 * `verifyRead` is left out because the factory supplies its own check to the resolver.
 */
export interface NodeReadOptions extends Omit<ResolverOptions, 'verifyRead'> {
  readonly domain: HarnessQueryDomain
}

/** Raw contents of nodes never enter the journal; only what later pages need does. */
function retained(capture: HarnessQueryCapture | RetainedCapture, page: NodeReadSnapshot['page']): RetainedCapture {
  const { entries: _entries, ...inventory } = capture.inventory as HarnessQueryCapture['inventory']
  const { userInteractionRevision } = capture
  // Compared with undefined so that a revision of 0 is kept; when there is none, spreading `false`
  // adds no key.
  const interaction = userInteractionRevision !== undefined && { userInteractionRevision }
  // A detail page with a proof needs just that proof and the inventory, so the captured source is
  // dropped as well.
  if ('nodeProof' in page) return { inventory, nodeReadProof: page.nodeProof, ...interaction }
  // The source stays, since later search pages are built from it again. Graph facts can go,
  // because a graph read already carries its finished pages.
  const {
    nodeFacts: _node,
    nodeDetails: _details,
    mediaCatalogFacts: _media,
    graphFacts: _graph,
    ...rest
  } = capture as HarnessQueryCapture
  return { ...rest, inventory }
}

/** Search, detail and graph: each looks at the canvas once, while its call is prepared. */
export function createHarnessNodeReadTools(options: NodeReadOptions): readonly NodeReadTool[] {
  const { scope, flags, sourceReader, domain } = options
  // Part of each snapshot and of its digest, so a read kept under another schema fails `verified`.
  const schema = readSchemaOf(flags)

  /** Each use of what was read asks for it, and a read of a large canvas is long. */
  const executionRefs = new WeakMap<NodeReadSnapshot, string>()
  function executionRefOf(snapshot: NodeReadSnapshot): string {
    const known = executionRefs.get(snapshot) ?? `query-read-${digest(schema, snapshot)}`
    // Only a frozen snapshot is remembered, as a mutable one could change after its digest was
    // taken. The weak map lets an entry go together with its snapshot.
    if (isFrozenJson(snapshot)) executionRefs.set(snapshot, known)
    return known
  }

  /** What the model gets, once the kept read is proven to belong to the call. */
  function verified(
    taskId: string,
    call: HarnessToolCall,
    prepared: HarnessToolPreparation,
    source: ToolSource,
  ): HarnessToolOutcome {
    const snapshot = prepared.readSnapshot as unknown as NodeReadSnapshot | undefined
    const executionRef = snapshot ? executionRefOf(snapshot) : ''
    // The kept read must agree with the source, this factory's scope and the call's name,
    // arguments and task. Objects are compared by canonical JSON, since equal content may sit in
    // different objects. Computing the digest again ties the execution reference to the snapshot's
    // present content.
    const isOwn =
      snapshot?.schema === schema &&
      canonicalJson(snapshot.source) === canonicalJson(source) &&
      canonicalJson(source.scope) === canonicalJson(scope) &&
      source.toolName === call.name &&
      isValid(call.name as ReadToolName, call.args) &&
      canonicalJson(call.args) === canonicalJson(source.arguments) &&
      taskId === scope.runId &&
      prepared.executionRef === executionRef
    if (!isOwn) throw codedError('HARNESS_QUERY_READ_BINDING')
    // Content marked as unavailable turns the outcome into a rejection, yet the page is still
    // returned. Pages without a `content` field count as completed.
    const { content } = snapshot.page.public as { readonly content?: { readonly available?: boolean } }
    return {
      status: content?.available === false ? 'rejected' : 'completed',
      effects: 'none',
      receiptRef: executionRef,
      content: canonicalJson(snapshot.page.public),
    }
  }

  const resolver: ReferenceResolver = createReferenceResolver({
    ...options,
    // The task id passed is the run's own, so that one condition holds by itself; the others are
    // tested just as in `execute`.
    verifyRead: (call, prepared, source) => verified(scope.runId, call, prepared, source),
  })

  async function readFind(source: ToolSource, args: JsonObject, signal: AbortSignal, going: Continuation | null) {
    // A cursor continues on the capture of the earlier read, so changes made to the canvas in
    // between don't shift the pages.
    if (going)
      return {
        capture: going.capture,
        page: findPage(going.capture as HarnessQueryCapture, scope, args, going.prior as FindPage, flags),
      }
    let search: Search | undefined
    function firstReadable(capture: HarnessQueryCapture) {
      // Runs when the capture asks for its detail targets, that is, before `domain.capture` has
      // returned. The result is kept outside so that `findPage` can take over the same search.
      search = searchCapture(capture, scope, args)
      return readableOf(search, MAX_DETAILS)
    }
    const content: CaptureOptions = flags.queryContent ? { detailTargets: firstReadable } : {}
    const capture = await domain.capture(source, { signal, ...content })
    // Hands control back to the event loop before the synchronous work of building the page, so
    // other pending work isn't held up for the whole read.
    await nextTurn()
    return { capture, page: findPage(capture, scope, args, undefined, flags, search) }
  }

  async function readNode(
    { state, call, signal }: HarnessPrepareInput,
    source: ToolSource,
    going: Continuation | null,
  ) {
    const args = call.args as DetailArguments
    if (going) {
      const prior = going.prior as DetailRead
      // A cursor call carries no `nodeRef`, so the node comes from the prior page.
      return { capture: going.capture, page: readPage(going.capture, scope, prior.nodeId, args, prior, flags) }
    }
    // The assertion holds because `isValid` demands a `nodeRef` whenever there is no cursor.
    const { nodeId, userTextReference } = await resolver.resolveNodeFor(state, args.nodeRef!, true)
    const capture = await domain.capture(source, { signal, nodeId })
    const kind = capture.source.nodes.find(({ privateId }) => privateId === nodeId)?.descriptor.kind
    // Tested against the fresh capture, since the node may have changed after the user referred to
    // it. A node that is missing from the capture has no kind and ends here too.
    if (userTextReference && !isOneOf(kind, ['text', 'table', 'document'])) {
      throw codedError('HARNESS_USER_REFERENCE_KIND_CHANGED')
    }
    return { capture, page: readPage(capture, scope, nodeId, args, undefined, flags) }
  }

  async function readGraph(
    { state, call, signal }: HarnessPrepareInput,
    source: ToolSource,
    going: Continuation | null,
  ) {
    const { args } = call
    if (going) {
      const capture = going.capture as HarnessQueryCapture
      // The empty filter has no effect, as a page with a prior read returns before looking at it.
      return { capture, page: graphPage(capture, scope, args, {}, going.prior as GraphRead) }
    }
    const { nodeRef, groupRef } = args
    // References are resolved before the capture, because `targets` selects by private id while
    // the capture is being made.
    const filter = {
      ...(nodeRef !== undefined && { nodeId: (await resolver.resolveNode(state, asText(nodeRef))).nodeId }),
      ...(groupRef !== undefined && { groupId: (await resolver.resolveGroup(state, asText(groupRef))).id }),
    }
    // `targets` and `graphPage` get the same arguments and filter, so the facts brought along
    // cover the rows that are built.
    const capture = await domain.capture(source, { signal, graphTargets: (shown) => targets(shown, args, filter) })
    return { capture, page: graphPage(capture, scope, args, filter) }
  }

  async function prepareRead(name: ReadToolName, input: HarnessPrepareInput): Promise<HarnessToolPreparation> {
    const { taskId, call, state, signal } = input
    // Relies on the state having at least one turn, the one this call belongs to.
    const localTurnId = state.turns.at(-1)!.id
    const source = await sourceReader.read({ scope, localTurnId, toolCallId: call.id })
    const known = state.toolCalls[call.id]?.prepared
    // Preparing the same call again returns the kept result once it is proven, so the canvas isn't
    // read twice and the model's answer can't change in between.
    if (known?.readSnapshot) {
      verified(taskId, call, known, source)
      return known
    }
    const { cursor } = call.args
    const going = cursor === undefined ? null : await resolver.resolveCursor(state, asText(cursor), name)
    const read =
      name === FIND_NODES
        ? await readFind(source, call.args, signal, going)
        : await (name === READ_NODE ? readNode : readGraph)(input, source, going)
    await nextTurn()
    // The pause before this lets a pending stop arrive. A stopped read is then rejected before the
    // cost of freezing and digesting the snapshot.
    if (signal.aborted) return rejected('读取已停止。')
    const { page } = read
    // Freezing has to come before `executionRefOf`, which caches only frozen snapshots; `execute`
    // can then reuse the digest if it receives the same object.
    const snapshot: NodeReadSnapshot = deepFreeze({ schema, source, capture: retained(read.capture, page), page })
    const executionRef = executionRefOf(snapshot)
    await nextTurn()
    return { status: 'ready', executionRef, readSnapshot: snapshot as unknown as JsonObject }
  }

  function createTool(name: ReadToolName): NodeReadTool {
    const { resolveNode, resolveGraphObject, resolveGraphObjects, resolveTable } = resolver
    const keyOf = (call: HarnessToolCall, prepared: HarnessToolPreparation) => {
      // The turn is taken from the snapshot's source, so the lookup hits the turn in which the
      // call was prepared.
      const { localTurnId } = (prepared.readSnapshot as unknown as NodeReadSnapshot).source
      return { scope, toolCallId: call.id, localTurnId }
    }
    return Object.freeze<NodeReadTool>({
      name,
      risk: 'read',
      description: name === FIND_NODES && flags.queryContent ? FIND_WITH_CONTENT : DESCRIPTIONS[name],
      parameters: PARAMETERS[name] as unknown as JsonObject,
      validateArguments: (args) => isValid(name, args),
      async prepare(input) {
        const { taskId, call } = input
        const isOwn = call.name === name && taskId === scope.runId && isValid(name, call.args)
        // Failures while reading become rejections here, whereas `execute` and `recover` let an
        // error from `verified` pass to the caller.
        return isOwn ? prepareRead(name, input).catch(explain) : rejected('读取参数无效。')
      },
      async execute({ taskId, call, prepared }) {
        const source = await sourceReader.readStarted(keyOf(call, prepared))
        const outcome = verified(taskId, call, prepared, source)
        // Only the first page of a node read moves the view, and only after the read was verified.
        // Later pages and recovery leave it alone, and a failure to move it doesn't affect the
        // outcome.
        if (name === READ_NODE && call.args.cursor === undefined) {
          const { capture, page } = prepared.readSnapshot as unknown as NodeReadSnapshot
          const { nodeId } = page as DetailRead
          // Nobody waits for the view to move.
          void domain.presentRead?.(source, capture, nodeId).catch(() => {})
        }
        return outcome
      },
      recover: async ({ taskId, call, prepared }) =>
        verified(taskId, call, prepared, await sourceReader.readForRecovery(keyOf(call, prepared))),
      resolveNode,
      resolveGraphObject,
      resolveGraphObjects,
      resolveTable,
    })
  }

  // Without the flag the graph tool isn't offered at all, while the other tools still expose the
  // shared resolver's graph methods.
  const names = [FIND_NODES, READ_NODE, ...(flags.graphReferences ? [READ_GRAPH] : [])] as const
  return Object.freeze(names.map((name) => createTool(name as ReadToolName)))
}
