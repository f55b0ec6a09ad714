/*
 * Assembles the canvas read tools of a run according to the policy of its registry revision. Plain
 * node reads come first, then optional layers are wrapped around the node tool and the graph tool.
 * One query domain serves both the plain reads and the native media reads, and it is handed out
 * with the tools. The resolvers that turn references back into canvas objects are returned beside
 * them.
 */
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import { harnessRegistryPolicy } from '#main/assistant/records/registry/revisions.ts'
import { toolMediaTypes } from '#main/assistant/records/media/turn-media.ts'
import type { OwnedRuntimeRouter } from '#main/assistant/store/router-types.ts'
import type { HarnessToolSource } from '../../kernel/tool-source.ts'
import { withHistoryAttachment } from '../../media/history-attachment-tool.ts'
import { createNativeMediaReadDomain } from '../../media/native-read-domain.ts'
import { wrapNativeMediaReadTool } from '../../media/native-read-tool.ts'
import { withContextHistory } from '../../model/history-tool.ts'
import type { CanvasBroker } from '../broker.ts'
import type { CanvasAppDomain, CanvasTool, RunToolsInput } from '../types.ts'
import { createHarnessNodeReadTools } from './node-read-tools.ts'
import { createHarnessCanvasReadTool, withGraphOverview } from './overview-reads.ts'
import { createHarnessQueryDomain } from './query-domain.ts'
import { readFlagsOf } from './read-flags.ts'
import { FIND_NODES, READ_NODE, type ResolverOptions } from './reference-resolver.ts'
import type { HarnessQueryDomain, ReferenceResolvers } from './types.ts'

export type ReadingStorage = Pick<
  CanvasStorageRuntime,
  'resolveAssistantGenerationExecutionContextV2' | 'withGrantedExecutionRoot'
>

/**
 * The two picked members are not used here by name; they travel with the spread of `needs` into
 * the node read tools.
 */
export interface ReadingNeeds extends Pick<ResolverOptions, 'verifyMutation' | 'resolveOutput'> {
  readonly run: RunToolsInput
  readonly runtimeStore: OwnedRuntimeRouter
  readonly broker: CanvasBroker
  readonly storage: ReadingStorage
  readonly sourceReader: HarnessToolSource
  readonly readOverview: CanvasAppDomain['readOverview']
  readonly clock: () => number
}

export interface ReadingTools {
  readonly tools: readonly CanvasTool[]
  readonly query: HarnessQueryDomain
  /**
   * Shares the journal-based lookup of the node read tool with code that changes the canvas.
   */
  readonly resolvers: ReferenceResolvers
}

/** All that a run may read of its canvas, and the way from what was read to what may be changed. */
export function createReadingTools(needs: ReadingNeeds): ReadingTools {
  const { run, runtimeStore, broker, storage, sourceReader, readOverview, clock } = needs
  const { scope, registryRevision, mediaCapability: capability } = run
  const policy = harnessRegistryPolicy(registryRevision)
  const flags = readFlagsOf(registryRevision)
  const { runStore } = runtimeStore
  const query = createHarnessQueryDomain({ scope, broker, clock })
  const reads = createHarnessNodeReadTools({ ...needs, scope, flags, domain: query })
  // Matched by name, so the order of `reads` does not matter. The find and node tools must be
  // present, as later lines assert; the graph tool may be missing.
  const [find, readNode, readGraph] = [FIND_NODES, READ_NODE, 'canvas_read_graph'].map((name) =>
    reads.find((tool) => tool.name === name),
  )
  const nativeMediaTypes = toolMediaTypes(capability)
  const media = { scope, sourceReader, nativeMediaTypes }

  // Without the policy the plain node tool is used unchanged. Reading materials is tied to the run
  // having frame extraction.
  const node = policy.nativeMediaReads
    ? wrapNativeMediaReadTool({
        ...media,
        tool: readNode!,
        transcriptText: flags.transcriptText,
        domain: createNativeMediaReadDomain({
          runStore,
          query,
          broker,
          storage,
          capability,
          materialReads: flags.frameReferences,
          clock,
        }),
      })
    : readNode!
  // The layers nest in this order, each receiving the tool that the step before left. With the
  // overview and context history on but no historical media, history wraps the overview, which
  // wraps the plain read.
  let graph: CanvasTool | undefined = readGraph
  if (graph && policy.graphOverview) graph = withGraphOverview({ tool: graph, scope, sourceReader, readOverview })
  if (graph && policy.onDemandHistoricalMedia) {
    graph = withHistoryAttachment({ ...media, tool: graph, runtimeStore, clock })
  }
  if (graph && policy.contextProjection) {
    graph = withContextHistory({ tool: graph, scope, sourceReader, runtimeStore, closedSchema: true })
  }
  // Made for every revision, whether or not the graph tool carries an overview too.
  const context = createHarnessCanvasReadTool({ scope, sourceReader, readOverview })
  // Resolvers come from the plain `readNode`, not from `node`, which may be the media wrapper. An
  // absent graph tool leaves a list of three.
  return { tools: [context, find!, node, ...(graph ? [graph] : [])], query, resolvers: readNode! }
}
