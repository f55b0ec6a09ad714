interface ConfirmationHead<Schema extends string> {
  readonly schema: Schema
  readonly confirmationId: string
  readonly goalRevision: number
  readonly createdAt: number
  readonly expiresAt: number
  /** The text that the user reads. */
  readonly summary: string
}

export interface TextConfirmation extends ConfirmationHead<'assistant-main-mutation-confirmation-v1'> {
  readonly nodeTitle: string
  readonly text: string
}

export interface TableConfirmation extends ConfirmationHead<'assistant-main-table-confirmation-v1'> {
  readonly nodeTitle: string
  readonly operationSummary: string
  readonly preview: string
  readonly edgeCount: number
  readonly referenceCount: number
}

export interface GraphConfirmation extends ConfirmationHead<'assistant-main-graph-confirmation-v1'> {
  readonly operationSummary: string
  readonly preview: string
}

/** What the user is asked before a change that replaces or removes something. */
export type MutationConfirmation = TextConfirmation | TableConfirmation | GraphConfirmation
