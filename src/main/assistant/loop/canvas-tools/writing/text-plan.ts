/*
 * Plans a change to the text of a text node or to the prompt of an image, video or audio node. The
 * tool's profile names the field to write; the captured node supplies the reference and digest,
 * while the draft supplies the current text and run state. The mutation facade then plans the
 * operation, and its answer is checked against the profile before finishPlan gets it. A prompt
 * that already reads as asked may yield an observation instead of a plan.
 */
import { mutationFacade } from '#shared/assistant/facades/mutation.ts'
import { compute } from '#shared/assistant/plans/literal-replacement.ts'
import { SCHEMA as LITERAL_SCHEMA } from '#shared/assistant/plans/literal-replacement.ts'
import {
  mainMutationProfile,
  type MainMutationPlan,
  MUTATION_ID_PREFIX,
  mutationIdentity,
} from '#shared/assistant/plans/mutation-plan.ts'
import { DIGEST_PORTS, planIds } from '#shared/assistant/plans/plan-checks.ts'
import { codedError } from '#shared/kit/errors.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import {
  createPromptObservation,
  type PromptObservation,
} from '#main/assistant/records/observations/prompt-observation.ts'
import { harnessRegistryPolicy } from '#main/assistant/records/registry/revisions.ts'
import { boundCanvas, capturedNode, finishPlan, plannedChange, plannedNode, type PlanningInput } from './planning.ts'

type Reason = 'LITERAL_NOT_AVAILABLE' | 'TARGET_INVALID' | 'TARGET_BUSY' | 'NOT_APPENDABLE'

/**
 * The reason becomes the end of the code, so 'TARGET_BUSY' is thrown as MAIN_MUTATION_TARGET_BUSY.
 */
function fail(reason: Reason): never {
  throw codedError(`MAIN_MUTATION_${reason}`)
}

/**
 * A truthy value under one of these keys of the node's data blocks a prompt change, even when
 * runStatus is not 'running'.
 */
const BUSY = ['runAsyncTaskId', 'runExecutionKey', 'pendingGeneratedArtifact']

/** Plans the new text of a text node, or the new prompt of a media node. */
export function createMainNodeMutationPlan(
  input: PlanningInput & { readonly nodeId: string },
): MainMutationPlan | PromptObservation {
  const { source, capture, nodeId, draft } = input
  const { arguments: args, registryRevision, sourceDigest, toolName } = source
  const policy = harnessRegistryPolicy(registryRevision)
  // The presence of findText decides, not its value; without it the same tool replaces the whole
  // text.
  const isLiteral = toolName === 'canvas_replace_text' && 'findText' in args
  if (isLiteral && !policy.literalTextReplacement) fail('LITERAL_NOT_AVAILABLE')
  const { field, requiresConfirmation, schema, summary, type } = mainMutationProfile(toolName)

  const target = capturedNode(capture, nodeId)
  const kinds = field === 'text' ? ['text'] : ['image', 'video', 'audio']
  if (!target || !isOneOf(target.descriptor.kind, kinds)) return fail('TARGET_INVALID')
  const node = draft.nodes.find(({ id }) => id === nodeId)
  const data = asRecord(node?.data)
  // Text changes skip this check. For a prompt the node must also still be in the draft, not just
  // in the capture.
  if (field === 'prompt' && (!node || data.runStatus === 'running' || BUSY.some((key) => data[key]))) {
    fail('TARGET_BUSY')
  }
  const { binding, canvas } = boundCanvas(input, 'MAIN_MUTATION_CAPTURE_CHANGED')

  // A literal replacement is worked out on the draft's present text, so the operation carries the
  // full resulting text and not the search pair.
  const replaced = isLiteral ? compute(data.text, args) : null
  const operation = { type, [field]: replaced ? replaced.text : args[field] } as MainMutationPlan['operation']
  const { nodeRef, nodeDigest } = target.descriptor
  const planned = mutationFacade.planCanvasV3AssistantSavedNodeUpdateV2({ ...canvas, nodeRef, nodeDigest, operation })
  if (planned.status === 'rejected') {
    // Under a policy that confirms all generations, a prompt without a change counts as already
    // written and is reported as observed. Other rejections lose their own reason and become
    // NOT_APPENDABLE.
    const isWritten = field === 'prompt' && planned.reason === 'no-change' && policy.confirmAllGenerations
    return isWritten ? createPromptObservation({ source, capture, nodeId, target }) : fail('NOT_APPENDABLE')
  }
  // The facade must agree with the profile about confirmation and must change exactly this one
  // node; a plan that reaches further is refused.
  const isExpected =
    planned.requiresConfirmation === requiresConfirmation &&
    planned.changes.length === 1 &&
    planned.changes[0]!.id === nodeId
  if (!isExpected) fail('NOT_APPENDABLE')

  return finishPlan<MainMutationPlan>({
    schema: isLiteral ? LITERAL_SCHEMA : schema,
    source,
    binding,
    ...plannedNode(source, target),
    operation,
    ...plannedChange(planned),
    ...planIds(MUTATION_ID_PREFIX, mutationIdentity(DIGEST_PORTS, sourceDigest, nodeId)),
    safeProjection: { summary },
    ...(replaced && { replacement: { originalText: data.text as string, matchCount: replaced.matchCount } }),
  })
}
