/*
 * Types for what a display reads of one run: the ledgers that the agent loop keeps, the facts that
 * stand beside them, and the reads that answer with them. The full answer extends the ledgers with
 * the run, its items and its events, so one call brings what would otherwise take a read for each
 * ledger. The journal and session shapes come from the run methods, so a change there reaches this
 * answer too.
 */
import type { PublicNote } from '#shared/assistant/presentation/public-progress.ts'
import type { PublicReply } from '#shared/assistant/presentation/public-reply.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { MainGenerationState } from '../generation/types.ts'
import type { MediaEvidence, MediaUploads } from '../media/types.ts'
import type { MediaPresentationSource, MessageMediaPresentation } from '../presentation/types.ts'
import type { ThoughtRow } from '../presentation/user-thoughts.ts'
import type { AssistantRun, RunItem, RuntimeEvent } from '../runs/types.ts'
import type { GoalSupport, JournalAnswer, SessionAnswer } from './run-methods.ts'
import type { Snapshot } from './snapshot.ts'

interface OnRun {
  readonly scope: RunScope
}

/** The ledgers of a run that a display reads, each as the run store's own read answers it. */
export interface PresentationLedgers {
  readonly journal: JournalAnswer
  readonly generations: Snapshot<MainGenerationState>
  /**
   * May be absent, just as the single read of it may answer undefined; the thoughts are a list in
   * either case, possibly an empty one.
   */
  readonly publicProgress?: readonly PublicNote[]
  readonly userThoughts: readonly ThoughtRow[]
  readonly session: SessionAnswer
  readonly mediaUploads: Snapshot<MediaUploads>
  readonly mediaEvidence: Snapshot<MediaEvidence>
  readonly mediaSources: Snapshot<readonly MediaPresentationSource[]>
  /** Absent without preparations. */
  readonly inputMedia?: MessageMediaPresentation
}

export interface PresentationFacts extends PresentationLedgers {
  readonly run: AssistantRun
  readonly items: { readonly items: readonly RunItem[]; readonly nextCursor?: string }
  readonly events: readonly RuntimeEvent[]
  readonly goalSupport: GoalSupport
  readonly publicReply?: PublicReply
}

/** For a run that is not the agent loop's, or does not exist, only the first. */
export type PresentationSnapshot = PresentationFacts | { readonly run: AssistantRun | undefined }

export interface PresentationMethods {
  readonly readHarnessPublicProgress: (input: OnRun) => Promise<readonly PublicNote[] | undefined>
  readonly readHarnessUserThoughts: (input: OnRun) => Promise<readonly ThoughtRow[]>
  /**
   * Narrow the answer before use, for example with `'items' in answer`: the short form holds
   * nothing but `run`, which may itself be undefined.
   */
  readonly readHarnessPresentationSnapshot: (
    input: OnRun & { readonly limit: number; readonly before?: string },
  ) => Promise<PresentationSnapshot>
}
