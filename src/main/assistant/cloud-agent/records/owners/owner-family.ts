/*
 * Joins the steps of a canvas owner into one record family: folding its records, showing its tools
 * and offering its operations. One schema is made for the family and shared by all three, so what
 * an operation writes is judged by the same rules when it is folded. The store is assembled from
 * separate parts that share one owner reader.
 */
import type { ProcessStoreOperation, ProcessStorePorts, RecordFamily } from '../../types.ts'
import {
  createAssistantProviderProcessToolAcknowledgementV2,
  foldAssistantProviderProcessToolAcknowledgementV2,
} from '../owner-acknowledgements.ts'
import { createOwnerReader } from './bound-owner.ts'
import { createOwnerClaims } from './owner-claims.ts'
import { createOwnerFold } from './owner-fold.ts'
import { createAssistantProviderProcessToolHistoryV2 } from './owner-history.ts'
import { createAssistantProviderProcessToolReceiptV2 } from './owner-receipts.ts'
import { createAssistantProviderProcessToolReportV2 } from './owner-reports.ts'
import { createAssistantProviderProcessToolV2Schema, type OwnerSchema, type OwnerSchemaNeeds } from './owner-schema.ts'
import { ownerOf } from './owner-types.ts'

export function createAssistantProviderProcessToolStoreV2(ports: ProcessStorePorts, schema: OwnerSchema) {
  const reader = createOwnerReader(ports, schema)
  // The acknowledgement part lives outside this folder and takes its owner reader as a port, where
  // the other parts get it as an argument.
  const acknowledgementPorts = { ...ports, readBoundOwner: reader.readBoundOwner }
  return Object.freeze({
    ...createOwnerClaims(ports, schema, reader),
    ...createAssistantProviderProcessToolReportV2(ports, schema, reader),
    ...createAssistantProviderProcessToolReceiptV2(ports, schema, reader),
    ...createAssistantProviderProcessToolHistoryV2(ports, schema, reader),
    ...createAssistantProviderProcessToolAcknowledgementV2(acknowledgementPorts, schema),
  })
}

export type ToolOwnerStoreV2 = ReturnType<typeof createAssistantProviderProcessToolStoreV2>

/** Changes of the canvas and generations in runs of the second catalogue. */
export function createCanvasOwnerFamily(needs: OwnerSchemaNeeds = {}): RecordFamily {
  const schema = createAssistantProviderProcessToolV2Schema(needs)
  const foldOwner = createOwnerFold(schema)
  return Object.freeze<RecordFamily>({
    // The acknowledgement fold goes first and answers false for other kinds, which lets the owner
    // fold try the record. The result is false if neither knows the kind.
    foldRecord: (state, record, scope, prior, start) =>
      foldAssistantProviderProcessToolAcknowledgementV2(state, record, scope, schema, prior) ||
      foldOwner(state, record, scope, prior, start),
    // Tools without a version 2 owner are passed on through `next`, so this family does not decide
    // how they are shown.
    projectTool: (tool, includePrivate, next) =>
      ownerOf(tool).ownerVersion === 2 ? schema.publicTool(tool, includePrivate) : next(),
    operations: (ports) =>
      createAssistantProviderProcessToolStoreV2(ports, schema) as Readonly<Record<string, ProcessStoreOperation>>,
  })
}

export const canvasOwnerFamily = createCanvasOwnerFamily()
