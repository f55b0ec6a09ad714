/*
 * Takes a raw canvas file through the execution, descriptor, ledger and graph checks and returns a
 * clone with the references gathered on the way. The exported entry points differ in whether they
 * accept a copy that lacks stripped fields and in whether they return the references too. Others
 * check a bare ledger, a single record by name, or the keys of unread input. A failed check
 * throws, so a returned result has passed.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { asList, asRecord } from '#shared/kit/values.ts'
import type { ControlledActionValidators } from './controlled-actions.ts'
import { PAYLOAD_DESCRIPTOR, REGISTERED_KEYS } from './descriptors.ts'
import { createPortableExecutionStateValidators } from './execution-state.ts'
import { failAt } from './failure.ts'
import { checkGraph } from './graph-checks.ts'
import {
  type DescriptorReference,
  type MutableRecord,
  processDescriptor,
  type RegistryContext,
} from './record-check.ts'
import { OWNERSHIP_KEY_PATTERN } from './vocabularies.ts'

// What of a canvas file may leave the system, and what a package may bring in. See README.md.

export { DESCRIPTORS, NODE_DATA_DESCRIPTORS } from './descriptors.ts'
export { createPortableControlledActionValidators } from './controlled-actions.ts'
export {
  AGENT_IDS,
  ASSISTANT_IDS,
  ASSISTANT_MODE_IDS,
  EXECUTION_KEYS,
  OWNERSHIP_KEY_PATTERN,
  PERSISTED_NODE_KINDS,
  ROLE_IDS,
  SENSITIVE_KEYS,
} from './vocabularies.ts'
export type { DescriptorReference, MutableRecord }

export const REGISTRY_VERSION = 1

const LEDGER_PATH = '$.draft.v2Canvas.assistantTaskLedger'
const checks = createPortableExecutionStateValidators(failAt)

/** Without the validators a canvas that holds an action of the assistant is refused. */
export type RegistryOptions = Partial<ControlledActionValidators>

export interface ValidatedWorkflow {
  /** Shares nothing with the input, and may be changed. */
  readonly clone: MutableRecord
  readonly references: readonly DescriptorReference[]
}

function validate(raw: unknown, options: RegistryOptions, acceptPortableClone: boolean): ValidatedWorkflow {
  const { nodes, assistantTaskLedger } = asRecord(asRecord(asRecord(raw).draft).v2Canvas)
  // Runs before the descriptor pass, so a canvas that is still running is reported as active
  // before its fields are looked at.
  checks.assertNodeExecutionTerminal(nodes)
  const { validateControlledAction, validateControlledActionType } = options
  const context: RegistryContext = {
    acceptPortableClone,
    references: [],
    validateControlledAction,
    validateControlledActionType,
  }
  const clone = processDescriptor(PAYLOAD_DESCRIPTOR, raw, '$', context)
  // Reads the raw nodes, not the clone. The key alone is enough to refuse a video node, whatever
  // its value.
  for (const [index, node] of asList(nodes).entries()) {
    const { type, data } = asRecord(node)
    if (type === NODE_TYPES.video && Object.hasOwn(asRecord(data), 'pendingGeneratedArtifact')) {
      failAt('PORTABLE_EXECUTION_ACTIVE', `$.draft.v2Canvas.nodes[${index}].data.pendingGeneratedArtifact`)
    }
  }
  // Consistency goes first: a ledger that is both contradictory and live is reported as
  // contradictory.
  checks.assertLedgerConsistency(assistantTaskLedger, LEDGER_PATH)
  checks.assertLedgerTerminal(assistantTaskLedger, LEDGER_PATH)
  // Works on the clone because it prunes cells; the raw input keeps them.
  checkGraph(clone)
  return { clone, references: context.references }
}

/** A canvas file as the system saved it. */
export const validateRawAndCloneWorkflowPayloadWithReferences = (raw: unknown, options: RegistryOptions = {}) =>
  validate(raw, options, false)

/** A canvas that travelled, so that it lacks what was stripped. */
export const validatePortableCloneWithReferences = (raw: unknown, options: RegistryOptions = {}) =>
  validate(raw, options, true)

export const validateRawAndCloneWorkflowPayload = (raw: unknown, options: RegistryOptions = {}) =>
  validate(raw, options, false).clone

/**
 * Portable copies are accepted unless the option is exactly false, the opposite default to
 * validateRawAndCloneWorkflowPayload.
 */
export const validateAndCloneWorkflowPayload = (
  raw: unknown,
  options: RegistryOptions & { readonly acceptPortableClone?: boolean } = {},
) => validate(raw, options, options.acceptPortableClone !== false).clone

/**
 * The result is null either way, as the answer lies in not throwing; the clone made on the way is
 * discarded. Only null skips the checks, and undefined goes on to the descriptor pass.
 */
export function validateLedgerRaw(
  ledger: unknown,
  jsonPath = LEDGER_PATH,
  validateControlledAction?: ControlledActionValidators['validateControlledAction'],
): null {
  if (ledger === null) return null
  const context: RegistryContext = { acceptPortableClone: false, references: [], validateControlledAction }
  processDescriptor('ProjectV2CanvasAssistantTaskLedger', ledger, jsonPath, context)
  checks.assertLedgerConsistency(ledger, jsonPath)
  checks.assertLedgerTerminal(ledger, jsonPath)
  return null
}

/**
 * The caller gives nodeType, since a lone record has no node around it to tell its type.
 */
export const validateDescriptorFixture = (
  name: string,
  value: unknown,
  { nodeType, ...validators }: RegistryOptions & { readonly nodeType?: string } = {},
) =>
  processDescriptor(name, value, `$fixture.${name}`, {
    ...validators,
    nodeType,
    acceptPortableClone: false,
    references: [],
  })

/** Walks without recursion: a stranger's file may be nested deeper than the stack is. */
export function assertNoUnknownOwnershipKeys(top: unknown, topPath = '$'): void {
  const open: (readonly [value: unknown, path: string])[] = [[top, topPath]]
  // Entries are pairs and so truthy even when they hold null or 0; the loop ends only when the
  // stack is empty.
  for (let next = open.pop(); next; next = open.pop()) {
    const [value, path] = next
    if (typeof value !== 'object' || value === null) continue
    const isList = Array.isArray(value)
    const members = Object.entries(value).map(([key, member]) => {
      const memberPath = isList ? `${path}[${key}]` : `${path}.${key}`
      // List indices are not tested as keys. A key that matches the pattern passes if some table
      // declares it, wherever in the document it stands.
      if (!isList && OWNERSHIP_KEY_PATTERN.test(key) && !REGISTERED_KEYS.has(key)) {
        failAt('PORTABLE_OWNERSHIP_FIELD_UNREGISTERED', memberPath)
      }
      return [member, memberPath] as const
    })
    // Reversed because pop takes the last entry: for members a and b, b is pushed first and a is
    // visited next, which keeps document order.
    open.push(...members.reverse())
  }
}
