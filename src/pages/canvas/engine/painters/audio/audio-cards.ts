/*
 * Paints the waveform of an audio node and lets an attached page element take its place. Painting
 * records the source's identity and address on the node's state; starting an analysis reads them
 * back from there, and the overlay tracker compares its attachments with that identity. Painting
 * therefore comes first: a node without a painted overview starts no analysis.
 */
import type { Size } from '#shared/canvas/types.ts'
import type { Release } from '#shared/kit/disposal.ts'
import type { NodeDisplayState } from '../cards/node-display-state.ts'
import type { MediaStatus } from '../pictures/display-textures.ts'
import { createAudioOverview, updateAudioOverview } from './audio-overview.ts'
import { createOverlayPresentationTracker } from './overlay-presentation-tracker.ts'
import type { AudioSource } from './waveform-analyzer.ts'
import type { AudioWaveformPreviewStore, WaveformPreview } from './waveform-preview-store.ts'

/** "true" on an attached element while it stands in for the drawn waveform, else "false". */
export const WAVEFORM_PRESENTED_ATTRIBUTE = 'data-canvas-v3-waveform-presented'

const STATUSES: Readonly<Record<WaveformPreview['status'], MediaStatus>> = {
  loading: 'loading',
  ready: 'ready',
  unavailable: 'failed',
}

export interface AudioCardNeeds {
  readonly previews: Pick<AudioWaveformPreviewStore, 'ensure' | 'get'>
  readonly resolveState: (nodeId: string) => NodeDisplayState | null
  readonly requestFrame: (nodeId: string) => void
  readonly onStatus: (nodeId: string, status: MediaStatus) => void
}

export type AudioCards = ReturnType<typeof createAudioCards>

/** The waveforms on audio nodes, and their hand-over to the players that lie over them. */
export function createAudioCards({ previews, resolveState, requestFrame, onStatus }: AudioCardNeeds) {
  const overlays = createOverlayPresentationTracker({
    // A node without state answers with an empty identity, which matches no overlay because the
    // tracker turns empty identities away on attach.
    getSourceIdentity: (nodeId) => resolveState(nodeId)?.audioPreviewSourceIdentity ?? '',
    setFallbackVisible(nodeId, visible) {
      const overview = resolveState(nodeId)?.audioOverview
      // Overlays switch renderable, while updateAudioOverview switches visible for a missing
      // source, so neither undoes the other.
      if (overview) overview.graphics.renderable = visible
    },
    requestFrame,
  })

  /** A source without an address is one whose file has gone. */
  function paint(state: NodeDisplayState, { width, height }: Size, source: AudioSource | null): void {
    // A node that once had a source goes on without one, so that the empty identity hides its old
    // drawing.
    if (!source && !state.audioOverview) return
    const { sourceIdentity = '', sourceUrl = '' } = source ?? {}
    const overview = (state.audioOverview ??= createAudioOverview())
    const preview = previews.get(sourceIdentity)
    const sourceUnavailable = sourceUrl === ''
    // Adding the graphics again on a later paint would move them above the body's other children.
    if (!overview.graphics.parent) state.body.addChild(overview.graphics)
    state.audioPreviewSourceIdentity = sourceIdentity
    state.audioPreviewSourceUrl = sourceUrl
    updateAudioOverview(overview, { sourceIdentity, preview, sourceUnavailable, tone: state.tone, width, height })
    // Must follow the creation of the overview, since hiding does nothing without one. An overlay
    // attached before the first paint takes effect here.
    overlays.sync(state.nodeId, sourceIdentity)
    if (source) onStatus(state.nodeId, sourceUnavailable ? 'failed' : STATUSES[preview?.status ?? 'loading'])
  }

  /** Starts the analysis of a node's sound; answers whether its card shows something older than the store has. */
  function ensurePreview(state: NodeDisplayState): boolean {
    const { audioPreviewSourceIdentity: sourceIdentity, audioPreviewSourceUrl: sourceUrl, audioOverview } = state
    const preview = audioOverview && previews.ensure({ sourceIdentity, sourceUrl })
    if (!preview) return false
    onStatus(state.nodeId, STATUSES[preview.status])
    // A paint without a preview leaves revision -1, so an analysis that has just begun at revision
    // 0 already answers true.
    return audioOverview.sourceIdentity !== preview.sourceIdentity || audioOverview.previewRevision !== preview.revision
  }

  function attachOverlay(nodeId: string, sourceIdentity: string, element: Element): Release {
    const publish = (presented: boolean) => element.setAttribute(WAVEFORM_PRESENTED_ATTRIBUTE, String(presented))
    // Attaching publishes nothing by itself, so the attribute gets its first value here, even if
    // the tracker refuses the overlay.
    publish(false)
    return overlays.attach(nodeId, sourceIdentity, publish)
  }

  const { present: presentOverlays, drop: forgetNode, dispose } = overlays
  return Object.freeze({ paint, ensurePreview, attachOverlay, presentOverlays, forgetNode, dispose })
}
