import type { TableTemplateId } from '#shared/canvas/table/types.ts'
import type { PlanFrame } from './types.ts'

export const TABLE_PLAN_SCHEMA = 'assistant-main-table-mutation-plan-v1'

export interface TableEvidenceEntry {
  readonly ref: string
  readonly kind: 'row' | 'column'
  readonly id: string
  readonly label: string
}

/** The rows and columns of a table that the run has shown to the model. */
export interface TableEvidence {
  readonly nodeId: string
  readonly nodeDigest: string
  readonly factsDigest: string
  readonly captureId: string
  readonly entries: readonly TableEvidenceEntry[]
  /** The tool calls that showed them. */
  readonly sourceCalls: readonly string[]
}

export type TableOperation =
  | { readonly type: 'table-append-rows'; readonly rows: readonly Readonly<Record<string, string>>[] }
  | { readonly type: 'table-append-columns'; readonly columns: readonly { readonly title: string }[] }
  | {
      readonly type: 'table-patch-cells'
      readonly cells: readonly { readonly rowId: string; readonly columnId: string; readonly text: string }[]
    }
  | {
      readonly type: 'table-patch-columns'
      readonly columns: readonly { readonly columnId: string; readonly title: string }[]
    }
  | { readonly type: 'table-remove-rows'; readonly rowIds: readonly string[] }
  | { readonly type: 'table-remove-columns'; readonly columnIds: readonly string[] }
  | {
      readonly type: 'table-replace'
      readonly template: TableTemplateId
      readonly columns: readonly { readonly title: string }[]
      readonly rows: readonly (readonly string[])[]
    }

export interface MainTablePlan extends PlanFrame<typeof TABLE_PLAN_SCHEMA> {
  readonly nodeId: string
  readonly nodeTitle: string
  readonly nodeRef: string
  readonly queryNodeRef: string
  readonly queryNodeDigest: string
  readonly operation: TableOperation
  readonly tableEvidence: TableEvidence
  /** Links and references to materials that go with removed rows and columns. */
  readonly effects: { readonly edgeCount: number; readonly referenceCount: number }
  readonly preview: string
}
