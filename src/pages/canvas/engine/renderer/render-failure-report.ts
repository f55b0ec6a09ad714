/*
 * Reports a rendering failure to the owner and the console in a reduced form, and asks for one new
 * attempt at a failed frame. A failure stays shown until a frame succeeds, and further ones are
 * not reported meanwhile. Whether one is shown and whether the retry is spent are tracked
 * separately, because success resets the first but not the second.
 */
import { asRecord, asText, isOneOf } from '#shared/kit/values.ts'
import type { MarkDirty } from '../frame/frame-scheduler.ts'

const KNOWN_ERROR_NAMES = ['Error', 'TypeError', 'RangeError', 'ReferenceError', 'SyntaxError'] as const
/**
 * The character class has no slash, so the directories fall away: `/app/assets/scene.ts:12:5`
 * yields `scene.ts:12:5`.
 */
const SOURCE_LOCATION = /[\w.-]+\.(?:[cm]?js|jsx|tsx?):\d+:\d+/g

/** Holds no message and no path, so that it may be shown and kept in diagnostics. */
export interface RenderFailureRecord {
  readonly phase: 'frame' | 'initialize'
  readonly errorName: (typeof KNOWN_ERROR_NAMES)[number] | 'Unknown'
  readonly locations: readonly string[]
}

function describeFailure(phase: RenderFailureRecord['phase'], error: unknown): RenderFailureRecord {
  const { name, stack } = asRecord(error instanceof Error ? error : null)
  // Skips the first line, which in V8 holds the message, and looks at five more at most. The cut
  // at 4096 characters bounds the work on a huge stack.
  const frames = asText(stack).slice(0, 4096).split('\n').slice(1, 6)
  return Object.freeze({
    phase,
    errorName: isOneOf(name, KNOWN_ERROR_NAMES) ? name : 'Unknown',
    locations: Object.freeze(frames.flatMap((line) => line.match(SOURCE_LOCATION) ?? []).slice(0, 4)),
  })
}

export interface RenderFailureReportNeeds {
  readonly isDisposed: () => boolean
  readonly onChange: (failure: RenderFailureRecord | null) => void
  readonly markDirty: MarkDirty
  readonly retryChangedIds?: () => readonly string[]
}

export interface RenderFailureReport {
  /** Shows one failure at a time. Only the first failed frame of a runtime's life is retried by itself. */
  readonly fail: (phase: RenderFailureRecord['phase'], error: unknown) => void
  readonly frameSucceeded: () => void
}

export function createRenderFailureReport(needs: RenderFailureReportNeeds): RenderFailureReport {
  const { isDisposed, onChange, markDirty, retryChangedIds } = needs
  let shown = false
  let retried = false

  return Object.freeze<RenderFailureReport>({
    fail(phase, error) {
      if (isDisposed()) return
      if (!shown) {
        // Set before the callback, so a failure raised from within it is not reported again.
        shown = true
        const record = describeFailure(phase, error)
        onChange(record)
        console.warn('CANVAS_V3_RENDER_FAILURE', JSON.stringify(record))
      }
      // Reached even when the report was suppressed: a failed `initialize` followed by a failed
      // `frame` gives one report and still one retry.
      if (phase !== 'frame' || retried) return
      retried = true
      markDirty('surface', retryChangedIds?.())
    },
    frameSucceeded() {
      if (!shown || isDisposed()) return
      shown = false
      onChange(null)
    },
  })
}
