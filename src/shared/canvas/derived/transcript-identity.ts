/*
 * Gives a transcript its identity and checks whether a draft already holds it. The node and edge
 * ids are computed from the generation attempt id, so the same attempt leads to the same ids.
 * cleanTranscriptRecord builds a stored record anew and compares the two, and both boolean checks
 * go through it before they look at anything else.
 */
import { exactRecord, refuse, text } from '#shared/kit/records.ts'
import { asList, asRecord, trimmedText } from '#shared/kit/values.ts'
import { NODE_TYPES } from '../constants.ts'
import type { DerivedTranscriptIdentity } from '../types.ts'
import { hasDerivedLink, hasFields, holds, NODE_ID_BOUNDS, onlyNodeData, withId } from './proofs.ts'

export const TRANSCRIPT_SCHEMA = 'canvas-derived-transcript-v1'
const KEYS = ['schema', 'sourceNodeId', 'nodeId', 'edgeId', 'generationAttemptId', 'taskId'] as const
const fail = () => refuse('CANVAS_TRANSCRIPT_IDENTITY_INVALID')()

/**
 * Version and run ids follow from the node id and need no place in the record. Attempt `a1` gives
 * node `transcript-a1`, version `transcript-a1:original` and run `transcript-a1:artifact`.
 */
export const transcriptVersionId = (nodeId: string): string => `${nodeId}:original`
export const transcriptRunId = (nodeId: string): string => `${nodeId}:artifact`

export function createTranscriptRecord(
  sourceNodeId: unknown,
  generationAttemptId: unknown,
  taskId: unknown,
): DerivedTranscriptIdentity {
  const attemptId = text(generationAttemptId, NODE_ID_BOUNDS, fail)
  return Object.freeze({
    schema: TRANSCRIPT_SCHEMA,
    sourceNodeId: text(sourceNodeId, NODE_ID_BOUNDS, fail),
    nodeId: `transcript-${attemptId}`,
    edgeId: `transcript-link-${attemptId}`,
    generationAttemptId: attemptId,
    taskId: text(taskId, NODE_ID_BOUNDS, fail),
  })
}

export function cleanTranscriptRecord(value: unknown): DerivedTranscriptIdentity {
  const stored = exactRecord(value, KEYS, fail)
  // Only these three fields are free. Schema, node id and edge id are computed again, so a stored
  // record whose ids do not belong to its attempt fails the comparison below.
  const record = createTranscriptRecord(stored.sourceNodeId, stored.generationAttemptId, stored.taskId)
  // A source id equal to the computed node id would make the transcript its own source.
  return hasFields(stored, record) && record.sourceNodeId !== record.nodeId ? record : fail()
}

export function transcriptRecordsMatch(a: unknown, b: unknown): boolean {
  return holds(() => hasFields(cleanTranscriptRecord(a), cleanTranscriptRecord(b)))
}

/** Whether a draft holds the transcript's node, link, version and run exactly as recorded. */
export function verifyTranscriptInstalled(draft: unknown, value: unknown, output: unknown): boolean {
  return holds(() => {
    const record = cleanTranscriptRecord(value)
    const { nodeId } = record
    // The version and the run are compared with the trimmed output, the form the draft's
    // normalizers store; the node's text is compared with the output as given.
    const trimmed = trimmedText(output)
    const source = onlyNodeData(draft, record.sourceNodeId, NODE_TYPES.audio)
    const transcript = onlyNodeData(draft, nodeId, NODE_TYPES.text)
    const artifact = { sourcePrimaryNodeId: nodeId, artifactNodeId: nodeId, contentType: 'text', output: trimmed }
    // The record must stand on both nodes, in the audio node's transcriptionResult and the text
    // node's transcriptionSource. One part that differs makes the whole answer false.
    return (
      trimmed !== '' &&
      transcriptRecordsMatch(source?.transcriptionResult, record) &&
      hasFields(transcript, { kind: 'text', text: output }) &&
      transcriptRecordsMatch(transcript?.transcriptionSource, record) &&
      hasDerivedLink(draft, record) &&
      withId(transcript?.artifactVersions, transcriptVersionId(nodeId)).some(({ output }) => output === trimmed) &&
      withId(asRecord(draft).artifactRuns, transcriptRunId(nodeId))
        .flatMap((run) => asList(run.artifacts))
        .some((found) => hasFields(found, artifact) && asList(asRecord(found).assets).length === 0)
    )
  })
}
