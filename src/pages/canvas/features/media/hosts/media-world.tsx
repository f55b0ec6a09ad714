/*
 * Mounts, in a world layer, an empty div and a small kind badge for each presentation in
 * `media.hosts`. The div holds no player of its own: it is handed to the session store under its
 * session key, given presentation updates, and taken back on unmount. The store's public state
 * flows the other way, into `data-showing`. The layer also passes the current host list to the
 * store through `retain`.
 */
import { AudioLines, Image, Video } from 'lucide-react'
import { memo, useEffectEvent, useLayoutEffect, useSyncExternalStore } from 'react'
import type { MediaPresentation } from '#shared/canvas/presentation/media-presentations.ts'
import { useStore } from '#pages/ui/use-store.ts'
import { WorldLayer } from '#pages/canvas/core/overlay/world-layer.tsx'
import { useScreenPixel } from '#pages/canvas/core/overlay/world-hooks.ts'
import { useWorkspace } from '../../use-workspace.ts'
import { useNodeElement } from '#pages/canvas/core/workspace-context.ts'
import './media-world.css'

const BADGE_ICONS = { video: Video, audio: AudioLines, image: Image }

interface Hosted {
  readonly presentation: MediaPresentation
}

/** The place over a node into which the session store puts the node's media element. */
function MediaHost({ presentation }: Hosted) {
  const { sessionStore } = useWorkspace().media
  const { nodeId, sessionKey, kind, posterUrl } = presentation
  const running = presentation.productionPhase === 'running'
  const ref = useNodeElement(nodeId, { occlusion: true })
  // Until it is played, the card shows the poster with its play mark; during a run, the run's progress.
  const showing = useSyncExternalStore(sessionStore.subscribe, () => {
    // Audio and images give null here, so their hosts never show. A paused video with a poster
    // counts as not showing at 0 seconds and as showing at 3. While production runs, being paused
    // is not enough: it shows only while playing.
    const state = kind === 'video' ? sessionStore.getPublicState(sessionKey) : null
    return !!state && !state.failed && (state.playing || (!running && (state.currentTime > 0 || !posterUrl)))
  })

  // An effect event reads the latest presentation without being a dependency. A new presentation
  // object under the same session key therefore does not detach and reattach the element; it
  // arrives through `update` instead.
  const attach = useEffectEvent((host: HTMLElement) => sessionStore.attach(presentation, host))
  useLayoutEffect(() => {
    const host = ref.current!
    attach(host)
    return () => sessionStore.detach(sessionKey, host)
  }, [ref, sessionKey, sessionStore])
  useLayoutEffect(() => sessionStore.update(presentation, ref.current!), [presentation, ref, sessionStore])
  useScreenPixel(ref)

  return (
    <div
      ref={ref}
      className={`canvas-v3-media-host canvas-v3-media-host-${kind}`}
      aria-hidden
      data-canvas-v3-media-host={sessionKey}
      data-canvas-v3-node-id={nodeId}
      data-canvas-v3-production-running={running}
      data-showing={showing}
    />
  )
}

function MediaSliceBadge({ presentation: { nodeId, kind } }: Hosted) {
  const Icon = BADGE_ICONS[kind]
  return (
    <div
      ref={useNodeElement(nodeId)}
      className="canvas-v3-media-slice-badge"
      aria-hidden
      data-canvas-v3-media-slice-badge={kind}
    >
      <Icon className="canvas-v3-media-slice-badge-icon" size={17} strokeWidth={1.65} />
    </div>
  )
}

/**
 * The layer renders again on each change of the host list. The memo lets entries whose
 * presentation object is unchanged skip that render.
 */
const HostedMedium = memo(function HostedMedium(props: Hosted) {
  return (
    <>
      <MediaHost {...props} />
      <MediaSliceBadge {...props} />
    </>
  )
})

export function MediaWorldLayer({ onPerformanceCommit }: { readonly onPerformanceCommit?: () => void }) {
  const { media } = useWorkspace()
  const hosts = useStore(media.hosts)
  // Effects of children run before those of their parent, so newly mounted hosts are attached by
  // the time the store gets the list.
  useLayoutEffect(() => media.sessionStore.retain(hosts), [hosts, media])
  useLayoutEffect(() => onPerformanceCommit?.())
  return (
    <WorldLayer className="canvas-v3-world canvas-v3-media-world" aria-hidden>
      {hosts.map((presentation) => (
        <HostedMedium key={presentation.sessionKey} presentation={presentation} />
      ))}
    </WorldLayer>
  )
}
