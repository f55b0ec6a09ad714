import type { PlanBinding, PlanFrame } from './types.ts'

export const LAYOUT_PLAN_SCHEMA = 'assistant-main-layout-plan-v1'
export const AUTO_LAYOUT_PLAN_SCHEMA = 'assistant-main-auto-layout-plan-v1'

export type LayoutOperation = { readonly type: 'layout'; readonly nodeIds: readonly string[] } & (
  | {
      readonly layout: 'move'
      readonly direction: 'left' | 'right' | 'up' | 'down'
      readonly distance: number
    }
  | { readonly layout: 'grid' | 'horizontal' | 'vertical'; readonly gap: number }
  | { readonly layout: 'auto' }
)

/** Moves or arranges nodes; it never needs the user's confirmation. */
export interface MainLayoutPlan extends PlanFrame<typeof LAYOUT_PLAN_SCHEMA | typeof AUTO_LAYOUT_PLAN_SCHEMA> {
  readonly nodeIds: readonly string[]
  readonly nodeTitles: readonly string[]
  readonly bindings: readonly PlanBinding[]
  readonly operation: LayoutOperation
}
