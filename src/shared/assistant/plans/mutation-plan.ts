import type { PlanFrame } from './types.ts'

export type TextMutationTool = 'canvas_append_text' | 'canvas_replace_text' | 'canvas_write_prompt'
export type MutationPlanSchema =
  | 'assistant-main-text-replace-plan-v1'
  | 'assistant-main-node-mutation-plan-v1'
  | 'assistant-main-media-prompt-plan-v1'
  | 'assistant-main-literal-text-replace-plan-v1'

/** Changes the text or the prompt of one node. */
export interface MainMutationPlan extends PlanFrame<MutationPlanSchema> {
  readonly nodeId: string
  readonly nodeTitle: string
  readonly nodeRef: string
  readonly queryNodeRef: string
  readonly queryNodeDigest: string
  readonly operation:
    | { readonly type: 'text-replace' | 'text-append'; readonly text: string }
    | { readonly type: 'media-update'; readonly prompt: string }
  /** Only where some words were replaced and not the whole text. */
  readonly replacement?: { readonly originalText: string; readonly matchCount: number }
}
