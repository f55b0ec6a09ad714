/*
 * Puts a finished transcription into a draft as a text node linked to its audio node, with a first
 * version and an artifact run. The install step looks first for a complete earlier install, then
 * for ids in use, and only then builds the node, the link and the runs and hands them to a single
 * commit. The run is built from the finished node, so both carry the same title and text.
 */
import { refuse, safeInteger, text } from '#shared/kit/records.ts'
import { withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { NODE_TYPES } from '../constants.ts'
import { artifactRunTitle, insertArtifactRun } from '../draft/artifact-runs.ts'
import { cutText, nonEmpty } from '../draft/fields.ts'
import { createDefaultTextNode } from '../nodes/default-nodes.ts'
import { mediaNodeDisplayTitle } from '../nodes/display-names.ts'
import type { GenerationRunResult } from '../nodes/generation-result.ts'
import type { ArtifactRun, ArtifactVersion, CanvasDraft, DerivedTranscriptIdentity, DraftNodeOf } from '../types.ts'
import { commitDerivedArtifactNodes, placeDerivedNodes, type DerivedArtifactSession } from './derived-commit.ts'
import { derivedLink } from './proofs.ts'
import {
  cleanTranscriptRecord,
  transcriptRunId,
  transcriptVersionId,
  verifyTranscriptInstalled,
} from './transcript-identity.ts'

const MAX_TRANSCRIPT_BYTES = 100_000
const MAX_SOURCE_TITLE_LENGTH = 150
const ORIGIN = { x: 0, y: 0 }
const fail = () => refuse('CANVAS_TRANSCRIPT_CONTENT_INVALID')()

export function buildTranscriptTextNode(
  draft: CanvasDraft,
  transcript: DerivedTranscriptIdentity,
  result: GenerationRunResult,
): DraftNodeOf<'text'> {
  const record = cleanTranscriptRecord(transcript)
  const source = draft.nodes.find(({ id }) => id === record.sourceNodeId)
  const output = text(result.output, { maxBytes: MAX_TRANSCRIPT_BYTES }, fail)
  // This time becomes the version's createdAt and the run's completedAt. Zero is refused here
  // because the run normalizer would take it for a missing time.
  const createdAt = safeInteger(result.completedAt, { min: 1 }, fail)
  // A transcript is text and nothing else: blank output or an attached asset is refused, and so is
  // a source that is gone or is not an audio node.
  if (source?.type !== NODE_TYPES.audio || !output.trim() || result.asset || result.assets.length > 0) return fail()
  const title = `${cutText(mediaNodeDisplayTitle(source.data), MAX_SOURCE_TITLE_LENGTH)} · 转写`
  const original = withoutAbsent<ArtifactVersion>({
    id: transcriptVersionId(record.nodeId),
    createdAt,
    roundIndex: 1,
    title,
    output,
    modelTitle: nonEmpty(result.modelTitle),
  })
  const node = createDefaultTextNode(record.nodeId, ORIGIN)
  // The text is stored twice, as the node's text and as its first version.
  // verifyTranscriptInstalled looks for both, and for the record under transcriptionSource.
  const data = { ...node.data, title, text: output, transcriptionSource: record, artifactVersions: [original] }
  // The origin is only a starting value; installTranscriptNode passes the node through
  // placeDerivedNodes before the commit.
  return { ...node, data, position: ORIGIN }
}

/**
 * Returns the draft's whole run list with the new run in it, not the run alone.
 * sourcePrimaryNodeId and artifactNodeId both name the text node, which is what
 * verifyTranscriptInstalled compares; change them there too.
 */
export function buildTranscriptArtifactRuns(
  draft: CanvasDraft,
  { id, data }: DraftNodeOf<'text'>,
  result: GenerationRunResult,
  startedAt: number,
  workflowTitle?: string,
): ArtifactRun[] {
  const title = data.title || '转写文字'
  return insertArtifactRun(draft.artifactRuns, {
    id: transcriptRunId(id),
    title: artifactRunTitle(workflowTitle, '转写'),
    trigger: 'primary-node',
    runMode: 'manual',
    startedAt,
    completedAt: result.completedAt,
    status: 'completed',
    artifacts: [
      {
        id: `${id}:text`,
        kind: 'primary-node',
        contentType: 'text',
        title,
        sourceTitle: title,
        sourcePrimaryNodeId: id,
        artifactNodeId: id,
        output: data.text,
        summary: cutText(data.text, 96),
      },
    ],
  })
}

export interface TranscriptInstall {
  readonly record: DerivedTranscriptIdentity
  readonly result: GenerationRunResult
  /** For the audio node; it must set `transcriptionResult` to the record. */
  readonly sourcePatch: UnknownRecord
  readonly startedAt: number
  readonly workflowTitle?: string
}

/** Installing twice changes nothing; a partial or foreign state is never overwritten. */
export function installTranscriptNode(session: DerivedArtifactSession, install: TranscriptInstall): boolean {
  const { record, result, sourcePatch, startedAt, workflowTitle } = install
  const draft = session.flushDraft()
  // Must come before the check for taken ids: a finished install occupies its own ids and would
  // otherwise be answered with false.
  if (verifyTranscriptInstalled(draft, record, result.output)) return true
  // One id in use is enough to stop. If the text node was deleted but its run is still in the
  // list, the answer is false and nothing is written.
  const isTaken =
    draft.nodes.some(({ id }) => id === record.nodeId) ||
    draft.edges.some(({ id }) => id === record.edgeId) ||
    draft.artifactRuns.some(({ id }) => id === transcriptRunId(record.nodeId))
  if (isTaken) return false
  // Throws when the result or the source does not fit. Nothing has been committed at this point,
  // so the draft stays as it was.
  const node = buildTranscriptTextNode(draft, record, result)
  const edges = [derivedLink(record)]
  return commitDerivedArtifactNodes(session, {
    sourceNodeId: record.sourceNodeId,
    sourcePatch,
    nodes: placeDerivedNodes(draft, record.sourceNodeId, [node], edges),
    edges,
    artifactRuns: buildTranscriptArtifactRuns(draft, node, result, startedAt, workflowTitle),
  })
}
