/** The part of JSON Schema that a tool's arguments are declared with. Every object is closed. */
export type ToolSchema =
  | ObjectSchema
  | { readonly type: 'array'; readonly items: ToolSchema; readonly minItems?: number; readonly maxItems?: number }
  | {
      readonly type: 'string'
      readonly minLength?: number
      readonly maxLength?: number
      readonly pattern?: string
      readonly enum?: readonly string[]
    }
  | { readonly type: 'number' | 'integer'; readonly minimum?: number; readonly maximum?: number }
  | { readonly type: 'boolean' }

export interface ObjectSchema {
  readonly type: 'object'
  readonly properties: Readonly<Record<string, ToolSchema>>
  readonly required?: readonly string[]
  readonly additionalProperties: false
}

/** What a tool is and who carries it out. It says nothing of whether a call may run. */
export interface AssistantToolCapability {
  readonly capabilityId: string
  readonly toolName: string
  readonly description: string
  readonly inputSchema: ObjectSchema
  readonly permission: string
  readonly riskClass:
    | 'read-only'
    | 'metadata'
    | 'reversible-canvas'
    | 'presentation'
    | 'destructive-canvas'
    | 'paid-external'
  readonly owner: 'main' | 'renderer-canvas' | 'renderer-presentation' | 'generation-owner'
  readonly visibility: string
  readonly resultContract: string
  readonly recoveryPolicy:
    | 'idempotent-main'
    | 'receipt-readback-only'
    | 'discard-on-recovery'
    | 'original-task-readback-only'
  /** What the user reads while the tool is at work. */
  readonly activityLabel: string
}

export interface ToolDeclaration {
  readonly name: string
  readonly description: string
  readonly inputSchema: ObjectSchema
}
