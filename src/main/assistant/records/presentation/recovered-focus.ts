/*
 * Decides whether a page may focus on the result of a recovery. `allowsRecoveredFocus` first
 * checks the run, the reference and the requested focus, then branches on the kind that
 * `sourceKind` derives from the tool and the registry policy. Frames and transcripts are
 * recognised by node ids built from the execution key, other media by matching the generation plan
 * and its result against the reference. Nothing is changed here; the answer is a plain yes or no.
 */
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { matches, orNull } from '#shared/kit/records.ts'
import { asList, asRecord } from '#shared/kit/values.ts'
import { FRAMES_TOOL } from '../canvas-plans/frame-plan.ts'
import type { MainGenerationPlan } from '../generation/plan.ts'
import { cleanMainGenerationPlan, generationSuccessReference } from '../generation/plan-record.ts'
import type { MaterializedGeneration } from '../generation/types.ts'
import { harnessRegistryPolicy, harnessUsesGenerationRunImages } from '../registry/revisions.ts'
import type { AssistantRun, ExecutionReference } from '../runs/types.ts'

// When a user has a task's lost result fetched, the canvas may show it, and nothing else.

export interface RecoveredResult {
  readonly recoveryId: string
  readonly reference: ExecutionReference
  /** Of a medium, not of a text. */
  readonly generation?: { readonly plan: unknown; readonly materialized: unknown }
}

/**
 * The 36 characters may be hex digits or hyphens in any arrangement; the positions of the hyphens
 * are not checked.
 */
export const validRecoveryId = (value: unknown): value is string => matches(value, /^user-recovery-[0-9a-f-]{36}$/)

/**
 * A missing value equals null. Lists must agree in length and order, so `['a', 'a']` is not the
 * same as `['a']`.
 */
const same = (a: unknown, b: unknown): boolean => canonicalJson(a ?? null) === canonicalJson(b ?? null)

export function sourceKind({ registryRevision, toolName }: ToolSource): 'frames' | 'generation' | null {
  const policy = orNull(() => harnessRegistryPolicy(registryRevision))
  if (toolName === FRAMES_TOOL && policy?.localFrameExtraction) return 'frames'
  return toolName === 'canvas_generate' && policy?.mediaResultCommit ? 'generation' : null
}

export const isImageRecoveryPlan = ({ kind, source }: MainGenerationPlan): boolean =>
  kind === 'image' && harnessUsesGenerationRunImages(source.registryRevision)

/**
 * Ties the three parts together: the plan must come from this very source, its success reference
 * must be the recovered one, and the single target must be the plan's node. An image plan also
 * needs a registry revision that uses generation run images.
 */
function isGeneratedNode(source: ToolSource, targets: readonly unknown[], { generation, reference }: RecoveredResult) {
  if (!generation) return false
  const plan = cleanMainGenerationPlan(generation.plan)
  return (
    (plan.kind !== 'image' || isImageRecoveryPlan(plan)) &&
    same(plan.source, source) &&
    same(generationSuccessReference(plan, generation.materialized as MaterializedGeneration), reference) &&
    same(targets, [plan.nodeId])
  )
}

/** Whether a page may be asked to show what a recovery of this run has verified. */
export function allowsRecoveredFocus(
  source: ToolSource,
  run: AssistantRun,
  payload: unknown,
  result: RecoveredResult,
): boolean {
  const { recoveryId, reference } = result
  const { centerTargets, presentation, targetNodeIds } = asRecord(payload)
  const kind = sourceKind(source)
  const targets = asList(targetNodeIds)
  // The last condition matters for frames: `every` is true for an empty list, so a request without
  // targets would otherwise pass.
  const isVerified =
    validRecoveryId(recoveryId) &&
    reference.state === 'verified' &&
    run.runtimeProtocol === MAIN_HARNESS_PROTOCOL &&
    run.terminal?.status === 'recovery-required' &&
    run.executionTruthRefs.some((held) => same(held, reference)) &&
    presentation === 'inspect' &&
    centerTargets === true &&
    targets.length > 0
  if (!isVerified || !kind) return false
  const { executionKey, owner, receiptId } = reference
  if (kind === 'frames') {
    // Key `k1` gives `frame-k1-first` and `frame-k1-last`. A request may name one of them or both,
    // in either order.
    const pictures = ['first', 'last'].map((frame) => `frame-${executionKey}-${frame}`)
    return owner === 'local-media-task' && targets.every((target) => pictures.includes(target as string))
  }
  if (owner !== 'generation-task' || !matches(receiptId, /^generated-[0-9a-f]{64}$/)) return false
  const hasTexts = harnessRegistryPolicy(source.registryRevision).generationTextResults === true
  const isTranscript = hasTexts && same(targets, [`transcript-${executionKey}`])
  // A plan or result that cannot be read refuses the focus here instead of failing the caller.
  return isTranscript || orNull(() => isGeneratedNode(source, targets, result)) === true
}
