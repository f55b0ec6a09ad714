/*
 * Turns a node and its canvas draft into the input for a run, and names the policy for its result.
 * buildRunInput adds a preview that carries the input signature, then hands over to the builder
 * for the node's kind. resultPolicyOf goes through the same builder for audio, as the task type is
 * known only from the built request.
 */
import type { CanvasDraft, DraftNodeOf, GenerationDraftNode, ResultPolicy } from '#shared/canvas/types.ts'
import type { PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import { buildManualGenerationPreview } from '#shared/generation/requests/execution-request.ts'
import { buildRunInputSignature } from '#shared/generation/requests/input-signature.ts'
import {
  buildAudioRunInput,
  buildImageRunInput,
  buildVideoRunInput,
  type RunInputArguments,
} from '#shared/generation/requests/run-inputs.ts'
import type { NodeRunInput } from '#shared/generation/requests/types.ts'
import { orNull } from '#shared/kit/records.ts'

export interface RunSubject {
  readonly node: GenerationDraftNode
  readonly draft: CanvasDraft
  readonly models: readonly PageCatalogModel[]
  readonly projectFolderPath: string
  readonly workflowScopeKey: string
}

type RunFields = Omit<RunInputArguments<'image'>, 'node' | 'graph' | 'imageModelOptions'>

export const inputSignatureOf = (node: GenerationDraftNode, { nodes, edges, groups }: CanvasDraft): string =>
  buildRunInputSignature(node, nodes, edges, groups)

/** Throws the sentence that says why the node cannot run as it is. */
export function buildRunInput(subject: RunSubject, fields: RunFields = {}, pricePreview = false): NodeRunInput {
  const { node, draft, models, projectFolderPath, workflowScopeKey } = subject
  // Kept as a function so that a recovery can run it inside orNull, while a new run lets its error
  // reach the caller.
  const describeInput = () => buildManualGenerationPreview(node.data, inputSignatureOf(node, draft), workflowScopeKey)
  // An earlier run is fetched even if the node has since been given an input that could not be sent.
  const manualGenerationPreview = fields.recoverOnly ? (orNull(describeInput) ?? undefined) : describeInput()
  // The caller's fields are spread first, so the subject's graph, folder and scope win over fields
  // of the same name.
  const common = { ...fields, graph: draft, projectFolderPath, workflowScopeKey, manualGenerationPreview }
  // Switching on node.data.kind does not narrow node itself, hence the casts in the branches.
  switch (node.data.kind) {
    case 'image':
      return buildImageRunInput(
        { ...common, node: node as DraftNodeOf<'image'>, imageModelOptions: models },
        pricePreview,
      )
    case 'video':
      return buildVideoRunInput(
        { ...common, node: node as DraftNodeOf<'video'>, videoModelOptions: models },
        pricePreview,
      )
    case 'audio':
      return buildAudioRunInput(
        { ...common, node: node as DraftNodeOf<'audio'>, audioModelOptions: models },
        pricePreview,
      )
  }
}

/**
 * Images have no policy, so findStoredRun can find an image run only by its task or a manual key.
 * For audio this throws whatever buildRunInput throws; video never builds the input.
 */
export function resultPolicyOf(subject: RunSubject): ResultPolicy | undefined {
  const { kind } = subject.node.data
  if (kind === 'image') return undefined
  const isTranscription =
    kind === 'audio' && /transcri/.test(buildRunInput(subject).node.generationSettings?.taskType ?? '')
  return isTranscription ? 'text-result-v1' : 'media-result-v1'
}
