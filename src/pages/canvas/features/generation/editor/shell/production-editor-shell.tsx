/*
 * Draws the frame around a media node's generation editor: capabilities, references, prompt with
 * its notes, and footer, either as a panel at the node or expanded as a modal dialog. Both forms
 * share one element tree in which mostly class names, roles and labels change, so the prompt stays
 * mounted when the form switches. The parent owns `expanded` and is asked to change it by the
 * toggle, the backdrop and Escape. A hook moves the keyboard focus along with each switch.
 */
import { Maximize2, Minimize2 } from 'lucide-react'
import { useEffect, useRef, type FocusEvent, type KeyboardEvent, type ReactNode, type RefObject } from 'react'
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { IconButton } from '#pages/ui/button.tsx'
import { classNames, IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import { keepTabInside } from '#pages/ui/focus.ts'
import type { PromptUsage } from '../frame/capability-texts.ts'
import './production-editor-shell.css'

/**
 * Each line is drawn only if it is given, and the three are independent of one another.
 */
interface Requirements {
  readonly requirements?: string
  readonly usage?: PromptUsage
  readonly issue?: ReactNode
}

export interface ProductionEditorShellProps extends Requirements {
  readonly kind: MediaKind
  readonly nodeId: string
  readonly expanded: boolean
  readonly layerRef: RefObject<HTMLDivElement | null>
  readonly sectionRef: RefObject<HTMLElement | null>
  readonly referenceUsage?: string
  readonly onExpandedChange: (expanded: boolean) => void
  /**
   * Listens in the capture phase on the section, so it also hears focus moving from one control
   * inside to another. The handler has to tell that from leaving the panel.
   */
  readonly onBlur?: (event: FocusEvent) => void
  /** Escape in the collapsed panel. */
  readonly onLeave?: () => void
  readonly capabilities?: ReactNode
  readonly references?: ReactNode
  readonly prompt: ReactNode
  readonly footer: ReactNode
  readonly overlay?: ReactNode
}

/** The container stands also while it is bare: the prompt must not be mounted anew when a line appears under it. */
export function GenerationRequirements({
  requirements,
  usage,
  issue,
  children,
}: Requirements & { readonly children: ReactNode }) {
  return (
    <div className={usage || requirements || issue ? 'canvas-v3-generation-requirements' : undefined}>
      {children}
      {usage && (
        <span
          className={classNames('canvas-v3-production-usage-line', usage.over && 'is-over-limit')}
          aria-label={`提示词用量 ${usage.label}`}
        >
          {usage.label}
        </span>
      )}
      {requirements && (
        <span className="canvas-v3-generation-requirements-text ui-ellipsis" title={requirements}>
          {requirements}
        </span>
      )}
      {issue && (
        <p className="canvas-v3-production-input-issue" role="status">
          {issue}
        </p>
      )}
    </div>
  )
}

/**
 * Expanding notes the focused element and moves the focus to the toggle. Collapsing returns it to
 * that element, or to the toggle if the element has left the document.
 */
function useFocusAcrossExpansion(expanded: boolean) {
  const toggle = useRef<HTMLButtonElement>(null)
  // The wrapper object tells two cases apart: null means the panel was not expanded before, while
  // `before: null` means it was, with nothing focused.
  const memory = useRef<{ readonly before: Element | null } | null>(null)
  useEffect(() => {
    // A panel that mounts collapsed has nothing to restore and must not take the focus from the
    // canvas.
    if (!expanded && !memory.current) return undefined
    const before = expanded ? null : memory.current?.before
    // Read now, before the frame callback moves the focus. Collapsing clears it, so each expansion
    // remembers its own starting point.
    memory.current = expanded ? { before: document.activeElement } : null
    const frame = requestAnimationFrame(() => {
      const target = before instanceof HTMLElement && before.isConnected ? before : toggle.current
      target?.focus({ preventScroll: true })
    })
    // Switching back within the same frame drops the earlier move, so only the last one takes
    // effect.
    return () => cancelAnimationFrame(frame)
  }, [expanded])
  return toggle
}

export function ProductionEditorShell({ layerRef, sectionRef, ...props }: ProductionEditorShellProps) {
  const { kind, nodeId, expanded, onExpandedChange, capabilities, referenceUsage } = props
  const toggle = useFocusAcrossExpansion(expanded)
  // The kind's display name, built into the labels of the section and its toggle.
  const word = CONTENT_KIND_LABELS[kind]
  const form = expanded ? 'expanded' : 'editor'

  // The first Escape collapses an expanded panel, and only one in the collapsed form leaves it. An
  // Escape that cancels an input method's composition is let through untouched.
  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    if (event.key !== 'Escape' || event.nativeEvent.isComposing) return
    event.preventDefault()
    // The key is used up here. Handlers further out would otherwise act on the same press.
    event.stopPropagation()
    if (expanded) onExpandedChange(false)
    else props.onLeave?.()
  }

  // `aria-hidden`, `inert` and the "pending" placement are starting values. `setShown` in
  // follow-node.ts later changes them directly on the element, and because React sees the same
  // constants on each render, it does not write them back. Making one of them depend on a prop
  // would let a render undo the placement. Tab is kept inside only while expanded, matching
  // `aria-modal`. The section's `tabIndex` of -1 lets code focus it without adding a Tab stop.
  return (
    <div
      ref={layerRef}
      className="canvas-v3-production-editor-layer"
      aria-hidden
      inert
      {...IGNORE_CANVAS_GESTURE}
      data-canvas-v3-placement="pending"
      data-canvas-v3-production-editor={nodeId}
      data-canvas-v3-production-expanded={expanded}
    >
      {expanded && (
        <div className="canvas-v3-production-modal-backdrop" onPointerDown={() => onExpandedChange(false)} />
      )}
      <section
        ref={sectionRef}
        className={`canvas-v3-production-${form} canvas-v3-${kind}-production-${form}`}
        role={expanded ? 'dialog' : undefined}
        aria-modal={expanded || undefined}
        aria-label={expanded ? `${word}提示词编辑器` : `${word}生成编辑器`}
        tabIndex={-1}
        {...IGNORE_CANVAS_GESTURE}
        data-canvas-v3-production-editor={nodeId}
        data-canvas-v3-production-kind={kind}
        data-canvas-v3-audio-production-editor={kind === 'audio' ? nodeId : undefined}
        data-canvas-v3-video-production-editor={kind === 'video' ? nodeId : undefined}
        onBlurCapture={props.onBlur}
        onKeyDownCapture={expanded ? keepTabInside : undefined}
        onKeyDown={onKeyDown}
      >
        <div className="canvas-v3-production-prompt-surface">
          {capabilities && (
            <div
              className={`canvas-v3-production-capability-slot canvas-v3-${kind}-production-capability-slot`}
              data-canvas-v3-production-slot="capabilities"
            >
              {capabilities}
            </div>
          )}
          {props.references}
          {referenceUsage && <span className="canvas-v3-production-reference-usage">{referenceUsage}</span>}
          <IconButton
            ref={toggle}
            className="canvas-v3-production-expand"
            size="small"
            icon={expanded ? Minimize2 : Maximize2}
            label={`${expanded ? '收起' : '扩大'}${word}提示词编辑器`}
            data-mode={expanded ? 'collapse' : 'expand'}
            onClick={() => onExpandedChange(!expanded)}
          />
          <GenerationRequirements requirements={props.requirements} usage={props.usage} issue={props.issue}>
            {props.prompt}
          </GenerationRequirements>
        </div>
        <footer className={`canvas-v3-production-${form}-footer`} data-canvas-v3-production-slot="footer">
          {props.footer}
        </footer>
      </section>
      {props.overlay}
    </div>
  )
}
