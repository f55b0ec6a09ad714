/*
 * Declares the three tools that change a canvas's structure and translates the references in their
 * arguments into canvas objects. A profile supplies the description, the parameter schema, a
 * validity check and a resolver, whose result is what graph planning starts from.
 */
import {
  type GraphTool,
  isGraphTool,
  parameters,
  requestedReferences,
} from '#shared/assistant/plans/graph-arguments.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { asText } from '#shared/kit/values.ts'
import type { HarnessJournalState } from '#main/assistant/records/journal/types.ts'
import type { ReferenceResolvers } from '../reading/types.ts'
import type { ResolvedGraph } from './graph-plan.ts'

/**
 * The texts a tool is built with. Tool assembly may put others in their place, depending on the
 * policy of the run's registry revision.
 */
export const GRAPH_DESCRIPTIONS: Readonly<Record<GraphTool, string>> = {
  canvas_group:
    '新建分组、添加/移出成员或折叠/展开。使用canvas_read_graph或已核验操作返回的对象引用，不猜内部ID；create至少2个节点。移出及实际有损变化等待用户确认，文件素材保留。',
  canvas_connect:
    '建立、替换或断开画布连接。先从canvas_read_graph取得节点/连接引用；普通输入输出由画布校验。表格逐行输出还须使用canvas_read_node返回的sourceRowRef。replaceEdgeRef和disconnect必须确认，不生成素材。',
  canvas_delete:
    '移除明确读取的画布节点、分组或连接，必须等待影响范围确认。groupRefs仅解散分组并保留成员，删除成员须显式nodeRefs。磁盘素材文件保留；不通过标题或任意ID猜目标。',
}

/** Where a run may name every node that it was ever shown. */
export const KNOWN_NODE_DESCRIPTIONS: Readonly<Record<GraphTool, string>> = {
  canvas_connect:
    '连接本任务已查到、读取、新建或已核验操作返回的节点。sourceRef和targetRef直接使用返回的nodeRef，程序核验当前节点、端口和关系。替换/断开已有连接先用canvas_read_graph(kind=connections)取得edgeRef；表格逐行输出还须使用canvas_read_node的sourceRowRef。系统核验本次任务授权，不生成素材。',
  canvas_group:
    '新建分组、添加/移出成员或折叠/展开。节点可直接用本任务已查到、读取、新建或已核验操作返回的nodeRef；已有分组须用canvas_read_graph(kind=groups)或图操作返回的groupRef。create至少2个节点；系统核验本次任务授权和当前影响，磁盘素材保留。',
  canvas_delete:
    '按本次用户任务移除明确读取的画布对象。节点可用本任务已查到、读取、新建或已核验操作返回的nodeRef；分组与连接须用图读取/操作返回的groupRef或edgeRef。系统核验当前影响，groupRefs只解散分组并保留成员；不删除磁盘素材，不按名字猜ID。',
}

export interface GraphToolProfile {
  readonly description: string
  readonly parameters: JsonObject
  readonly valid: (args: unknown) => boolean
  readonly targets: (state: HarnessJournalState, args: JsonObject) => Promise<ResolvedGraph>
}

/** How one of the three tools is declared, and what its references stand for. */
export function createGraphToolProfile(
  name: string,
  { resolveGraphObjects, resolveTable }: Pick<ReferenceResolvers, 'resolveGraphObjects' | 'resolveTable'>,
): GraphToolProfile {
  if (!isGraphTool(name)) throw codedError('MAIN_GRAPH_TOOL_INVALID')
  return Object.freeze<GraphToolProfile>({
    description: GRAPH_DESCRIPTIONS[name],
    parameters: parameters(name) as unknown as JsonObject,
    // Arguments are valid if their references can be extracted. The resolver below uses the same
    // function, so the check and the later reading cannot drift apart.
    valid: (args) => orNull(() => requestedReferences(name, args)) !== null,
    async targets(state, args) {
      // References are resolved against the journal state passed in, not against anything kept in
      // the profile.
      const targets = await resolveGraphObjects(state, requestedReferences(name, args))
      const { sourceRef, sourceRowRef } = args
      // Without a row reference the connection starts from the node as a whole, and no table is
      // read.
      if (sourceRowRef === undefined) return { targets, rowEvidence: null }
      const rowRef = asText(sourceRowRef)
      const { entries, factsDigest, nodeId } = await resolveTable(state, asText(sourceRef), [rowRef])
      // The entry must be a row as well as carry the reference; a column entry is not accepted in
      // its place.
      const row = entries.find(({ kind, ref }) => kind === 'row' && ref === rowRef)
      if (!row) throw codedError('MAIN_GRAPH_ROW_UNAVAILABLE')
      // The evidence pairs the model's reference with the row's internal id, which planning needs,
      // and keeps the digest of the table facts it was resolved from.
      return { targets, rowEvidence: { nodeId, rowId: row.id, rowRef, factsDigest } }
    },
  })
}
