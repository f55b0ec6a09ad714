/*
 * Merges the workflow, canvas and ledger record tables into one frozen lookup by name and derives
 * from it the set of declared keys. A walk over a document starts at the payload name and asks
 * descriptorNameOf for the table of each nested value.
 */
import { CANVAS_RECORDS, NODE_DATA_DESCRIPTORS } from './canvas-records.ts'
import type { FieldDefinition, WorkflowDescriptor } from './fields.ts'
import { LEDGER_RECORDS } from './ledger-records.ts'
import { WORKFLOW_RECORDS } from './workflow-records.ts'

export { NODE_DATA_DESCRIPTORS }

export interface NamedDescriptor extends WorkflowDescriptor {
  readonly name: string
}

export const PAYLOAD_DESCRIPTOR = 'workflow-payload/v1'

/**
 * On a clash of names the later spread wins, and the added `name` overrides a property of that
 * name in the record.
 */
export const DESCRIPTORS: Readonly<Record<string, NamedDescriptor>> = Object.freeze(
  Object.fromEntries(
    Object.entries<WorkflowDescriptor>({ ...WORKFLOW_RECORDS, ...CANVAS_RECORDS, ...LEDGER_RECORDS }).map(
      ([name, record]) => [name, Object.freeze({ ...record, name })],
    ),
  ),
)

export const declaredKeys = ({ required, optional }: WorkflowDescriptor): readonly string[] => [
  ...required,
  ...optional,
]

export const REGISTERED_KEYS: ReadonlySet<string> = new Set(Object.values(DESCRIPTORS).flatMap(declaredKeys))

/** The table that describes the value of a field, if one does. */
export function descriptorNameOf(definition: FieldDefinition, nodeType: unknown): string | undefined {
  if (definition.type === 'threads') return 'ProjectAgentThreadV1'
  if (definition.type !== 'node-data') return definition.descriptor
  // Own keys only: a node type such as `toString` gives undefined, not an inherited member.
  return typeof nodeType === 'string' && Object.hasOwn(NODE_DATA_DESCRIPTORS, nodeType)
    ? NODE_DATA_DESCRIPTORS[nodeType as keyof typeof NODE_DATA_DESCRIPTORS]
    : undefined
}
