import type { MediaCatalogFacts } from '../catalogue/types.ts'
import type { GraphObjectBinding } from './graph-objects.ts'
import type { PlanBinding, PlanFrame } from './types.ts'

export const GRAPH_PLAN_SCHEMA = 'assistant-main-graph-mutation-plan-v1'

export type GraphOperation =
  | {
      readonly type: 'delete'
      readonly nodeIds: readonly string[]
      readonly groupIds: readonly string[]
      readonly edgeIds: readonly string[]
    }
  | {
      readonly type: 'connect'
      readonly sourceNodeId: string
      readonly targetNodeId: string
      readonly sourcePort: string
      readonly targetPort: string
      readonly replaceEdgeId?: string
    }
  | { readonly type: 'disconnect'; readonly edgeId: string }
  | {
      readonly type: 'group'
      readonly operation: 'create'
      readonly nodeIds: readonly string[]
      readonly allocatedGroupId: string
      readonly title?: string
    }
  | {
      readonly type: 'group'
      readonly operation: 'add' | 'remove'
      readonly groupId: string
      readonly nodeIds: readonly string[]
    }
  | {
      readonly type: 'group'
      readonly operation: 'set-collapsed'
      readonly groupId: string
      readonly collapsed: boolean
    }

/** Groups, links or removes objects. */
export interface MainGraphPlan extends PlanFrame<typeof GRAPH_PLAN_SCHEMA> {
  readonly nodeIds: readonly string[]
  readonly bindings: readonly PlanBinding[]
  /** Given where the change may choose another model for a media node. */
  readonly configurationFacts: MediaCatalogFacts | null
  readonly operation: GraphOperation
  readonly preview: string
  readonly resultBindings: readonly GraphObjectBinding[]
}
