import { RESULT_POLICIES, RUN_OUTCOME_CODES, RUN_STAGES, RUN_STATUSES } from '#shared/canvas/constants.ts'
import type { ResultCaption, RunFields } from '#shared/canvas/types.ts'
import { HEX64_PATTERN, ID_PATTERN } from '#shared/kit/records.ts'

// What a record of a canvas file may hold is written as tables of these fields.

export type FieldType =
  | 'string'
  | 'number'
  | 'integer'
  | 'boolean'
  | 'literal'
  | 'enum'
  | 'size'
  | 'string-array'
  | 'child'
  | 'children'
  | 'threads'
  | 'string-map'
  | 'evidence-map'
  | 'execution-object'
  | 'execution-list'
  | 'mutation-undo-record'
  | 'actions'
  | 'cell-refs'
  | 'node-data'
  | 'text-table-mode-recovery'
  | 'text-layout-recovery'

/** What becomes of a checked value in the copy that travels. */
export type FieldAction =
  | 'strip'
  | 'null'
  | 'empty-array'
  | 'false'
  | 'preset-if-custom'
  | 'ready-if-running'
  | 'failed-if-pending'
  | 'text-if-status'
  | 'failed-if-active'
  | 'terminal-card'
  /** Its strict record needs the field, but the task is the sender's. */
  | 'nameless-task'

export type ReferenceKind = 'asset' | 'visible-conversation' | 'artifact'

export interface ReferenceDefinition {
  readonly kind: ReferenceKind
  /** Absent for a file that the canvas can do without. */
  readonly required?: true | 'material' | 'material-alias' | 'non-empty' | 'attachment-media'
  readonly preview?: boolean
}

export interface FieldOptions {
  readonly nullable?: boolean
  readonly nonEmpty?: boolean
  /** UTF-16 units. */
  readonly maxLength?: number
  readonly maxItems?: number
  readonly pattern?: RegExp
  readonly min?: number
  readonly minExclusive?: number
  readonly max?: number
  readonly unique?: boolean
  readonly controlledActionTypes?: boolean
  readonly action?: FieldAction
  readonly fieldClass?: 'execution' | 'sensitive'
  readonly reference?: ReferenceDefinition
  /** A copy that travelled may lack the field when the record holds this one. */
  readonly portableRequiredUnless?: string
  /** A strict record whose files travel all together or not at all. */
  readonly wholeOrNothing?: boolean
}

export interface FieldDefinition extends FieldOptions {
  readonly type: FieldType
  readonly value?: unknown
  readonly values?: readonly unknown[]
  readonly descriptor?: string
}

export interface WorkflowDescriptor {
  readonly required: readonly string[]
  readonly optional: readonly string[]
  readonly fields: Readonly<Record<string, FieldDefinition>>
  /** Further fields were stored as they came. They stay behind, instead of holding the canvas back. */
  readonly leavesOthers?: true
}

export const field = (type: FieldType, options: Partial<FieldDefinition> = {}): FieldDefinition =>
  Object.freeze({ type, ...options })

export const str = (options?: FieldOptions) => field('string', options)
export const num = (options?: FieldOptions) => field('number', options)
export const integer = (options?: FieldOptions) => field('integer', options)
export const bool = (options?: FieldOptions) => field('boolean', options)
export const strings = (options?: FieldOptions) => field('string-array', options)
export const literal = (value: unknown, options?: FieldOptions) => field('literal', { value, ...options })
export const enumeration = (values: readonly unknown[], options?: FieldOptions) =>
  field('enum', { values: Object.freeze([...values]), ...options })
export const child = (descriptorName: string, options?: FieldOptions) =>
  field('child', { descriptor: descriptorName, ...options })
export const children = (descriptorName: string, options?: FieldOptions) =>
  field('children', { descriptor: descriptorName, ...options })

export const descriptor = (
  required: readonly string[],
  optional: readonly string[],
  fields: Readonly<Record<string, FieldDefinition>>,
): WorkflowDescriptor =>
  Object.freeze({
    required: Object.freeze([...required]),
    optional: Object.freeze([...optional]),
    fields: Object.freeze({ ...fields }),
  })

export const openDescriptor = (...parts: Parameters<typeof descriptor>): WorkflowDescriptor =>
  Object.freeze({ ...descriptor(...parts), leavesOthers: true as const })

/** One definition for each field of a record of the document: a new field does not compile until it is placed here. */
export type FieldsOf<Data> = { readonly [Key in keyof Data]-?: FieldDefinition }

/**
 * `required` are the fields without which the document's reader cannot do. What it mends may be missing, since older
 * files lack it.
 */
export function recordOf<Data>(required: readonly (keyof Data & string)[], fields: FieldsOf<Data>): WorkflowDescriptor {
  const isOptional = (key: string) => !(required as readonly string[]).includes(key)
  return descriptor(required, Object.keys(fields).filter(isOptional), fields as Record<string, FieldDefinition>)
}

export const EXECUTION = Object.freeze({ action: 'strip', fieldClass: 'execution' } as const)
export const SENSITIVE = Object.freeze({ action: 'strip', fieldClass: 'sensitive' } as const)

/** A travelling node keeps its last message and the title of its model, and loses every other trace of its run. */
export const RUN_FIELDS = Object.freeze({
  runOwner: literal('assistant', EXECUTION),
  runPlanDigest: str({ pattern: HEX64_PATTERN, ...EXECUTION }),
  runExecutionRequestId: str({ pattern: ID_PATTERN, ...EXECUTION }),
  runAsyncTaskId: str(EXECUTION),
  runExecutionKey: str(EXECUTION),
  runInputSignature: str(EXECUTION),
  runMessage: str(),
  runModelTitle: str(),
  runProgress: num({ min: 0, ...EXECUTION }),
  runStage: enumeration(RUN_STAGES, EXECUTION),
  runStartedAt: num(EXECUTION),
  runRequestedAt: num(EXECUTION),
  runStatus: enumeration(RUN_STATUSES, EXECUTION),
  routeLineId: str(SENSITIVE),
  routeLineName: str(SENSITIVE),
  // A control of a live run: without its status it would look like one.
  runResultPolicy: enumeration(RESULT_POLICIES, EXECUTION),
} satisfies FieldsOf<RunFields & Omit<ResultCaption, 'generatedAt'>>)

export const IMAGE_RUN_OUTCOME_FIELD = enumeration(RUN_OUTCOME_CODES)
