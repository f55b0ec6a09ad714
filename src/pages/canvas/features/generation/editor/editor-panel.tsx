/*
 * Assembles the editing panel of a media node: reference strip, prompt, price and run button are
 * built here and handed to the shell as slots. What it shows comes from the node editor's draft
 * and the caller's plan. Typing goes back through the editor or the caller's own handler, while
 * references change through the composer, with pending text written before each such change. The
 * quote and the run button come from one run action, so submitting the prompt and pressing the
 * button share the same state. A layout effect keeps the panel beside its node, and a focus
 * request waits until the panel has been shown once.
 */
import { useEffect, useLayoutEffect, useMemo, useRef, useState, type ReactNode } from 'react'
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import { missingModelText } from '#shared/canvas/nodes/model-options.ts'
import { isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { resolveModelRouteSelection } from '#shared/models/cloud/model-route-selection.ts'
import type { ProfileInputs } from '#shared/models/inputs/input-profile.ts'
import type { ModelPickerOption, SelectionOption } from '#shared/generation/selection/options.ts'
import { useStore } from '#pages/ui/use-store.ts'
import { useWorkspace } from '../../use-workspace.ts'
import { ProductionFooterAction } from '../quotes/quote-footer.tsx'
import type { MentionItem } from '../references/mention-items.ts'
import { ReferenceStrip, type StripLayout } from '../references/views/reference-strip.tsx'
import { ProductionActionButton } from './controls/action-button.tsx'
import { ProductionModelSelector, ProductionRouteSelector } from './controls/selectors.tsx'
import { describeCapabilityProfile, measurePromptUsage } from './frame/capability-texts.ts'
import { PromptEditor, type PromptEditorHandle, type PromptEditorProps } from './prompt/prompt-editor.tsx'
import { followNode } from './shell/follow-node.ts'
import { RunQuestion } from './shell/run-question.tsx'
import { ProductionEditorShell } from './shell/production-editor-shell.tsx'
import type { NodeEditor, NodePatch } from './use-node-editor.ts'
import { useReferencePicker } from './use-reference-picker.tsx'
import { useRunAction, type RunPlan } from './use-run-action.ts'

/**
 * A summary does more than fill the strip's place: while one is given, pasted files are ignored
 * and the prompt offers no mentions.
 */
export interface EditorPanelProps<Kind extends MediaKind> {
  readonly editor: NodeEditor<Kind>
  /**
   * The profile feeds the prompt's usage counter, which shows a bare character count without one.
   * The requirements go to the shell as they are.
   */
  readonly plan: RunPlan<Kind> & { readonly profile?: ProfileInputs; readonly requirements?: string }
  /**
   * Without an onChange, typed text is edited into the draft's prompt. With one, the caller takes
   * over and has to store the text itself.
   */
  readonly prompt: Pick<PromptEditorProps, 'placeholder'> &
    Partial<Pick<PromptEditorProps, 'preset' | 'readOnly' | 'onChange' | 'onPresetRemoved'>>
  /** The focus has left the prompt or another field. */
  readonly onBlur?: () => void
  readonly capabilities?: ReactNode
  /** Stands in the place of the reference strip. */
  readonly summary?: ReactNode
  /**
   * The reference count appears only with the default layout, which is also what a missing value
   * means.
   */
  readonly stripLayout?: StripLayout
  readonly underPrompt?: ReactNode
  /** Offered after the issue's sentence. */
  readonly remedy?: ReactNode
  /** The footer's dropdowns. */
  readonly children?: ReactNode
}

/**
 * Gives an empty string for missing options, a missing value or a value that no option has, so
 * callers can join the result into a text without a check.
 */
export const labelOf = (options: readonly SelectionOption[] | undefined, value: string | undefined): string =>
  options?.find((option) => option.value === value)?.label ?? ''

export function TextAction({ onClick, children }: { readonly onClick: () => void; readonly children: string }) {
  return (
    <button type="button" className="canvas-v3-production-link" onClick={onClick}>
      {children}
    </button>
  )
}

export interface ModelChoiceProps<Kind extends MediaKind> {
  readonly editor: NodeEditor<Kind>
  readonly modelOptions: readonly ModelPickerOption[]
  readonly lineOptions: readonly SelectionOption[]
  readonly selection: { readonly modelId: string; readonly lineId?: string; readonly specId?: string }
  readonly onModelSelect: (modelId: string) => void
  readonly onLineSelect: (lineId: string) => void
}

/**
 * Without a model that matches the selection, the route selector stays away. It also stays away
 * unless the model's routing mode is user_select.
 */
export function ModelChoice<Kind extends MediaKind>({ editor, selection, ...props }: ModelChoiceProps<Kind>) {
  const { kind, models } = editor
  const model = models.find(({ id }) => id === selection.modelId)

  function describe(modelId: string) {
    const described = models.find(({ id }) => id === modelId)
    // The chosen spec and line belong to the selected model, so another model is resolved from an
    // empty selection. Passing the current ids there would describe it by a choice made for a
    // different model.
    const { specId, lineId } = resolveModelRouteSelection(described, described === model ? selection : {})
    return described && describeCapabilityProfile(described, { kind, specId, lineId })
  }

  // A pick is compared with the stored model id, not with the shown selection. A model that is
  // only shown as selected can therefore still be picked, while picking the stored one again
  // reports nothing.
  return (
    <>
      <ProductionModelSelector
        {...editor.dropdown('model')}
        mediaLabel={CONTENT_KIND_LABELS[kind]}
        options={props.modelOptions}
        selected={selection.modelId}
        describe={describe}
        onSelect={(modelId) => modelId !== editor.data.modelId && props.onModelSelect(modelId)}
      />
      {model?.routingMode === 'user_select' && (
        <ProductionRouteSelector
          {...editor.dropdown('route')}
          mediaLabel={CONTENT_KIND_LABELS[kind]}
          options={props.lineOptions}
          selected={selection.lineId}
          onSelect={props.onLineSelect}
        />
      )}
    </>
  )
}

/** The panel as every kind has it: references, prompt, price and run button around what the kind adds. */
export function EditorPanel<Kind extends MediaKind>({ editor, plan, prompt, ...props }: EditorPanelProps<Kind>) {
  const { host, rootRef, sceneStore, presentedFrames, productionEditors, focusCanvas, camera } = useWorkspace()
  const { kind, nodeId, draft, references, intake, composer, active } = editor
  const layerRef = useRef<HTMLDivElement>(null)
  const sectionRef = useRef<HTMLElement>(null)
  const promptRef = useRef<PromptEditorHandle>(null)
  const [expanded, setExpanded] = useState(false)
  // Goes to true once and is not set back here, so a panel that is hidden later still answers
  // focus requests.
  const [hasBeenShown, setHasBeenShown] = useState(false)
  const picker = useReferencePicker(editor)
  const run = useRunAction(editor, plan)
  const hints = draft.referenceMentionHints
  // Keeps the same object until the references or the hints change, so other renders do not hand
  // the prompt editor a new value.
  const promptReferences = useMemo(() => ({ items: references, hints }), [references, hints])
  const word = CONTENT_KIND_LABELS[kind]

  // Runs before the browser paints, so the following starts before the new layout is seen. What
  // followNode returns becomes the effect's cleanup, and a change of node or of the expanded state
  // starts it afresh.
  useLayoutEffect(() => {
    const [layer, section, root] = [layerRef.current, sectionRef.current, rootRef.current]
    // All three elements are needed. If one is not mounted, nothing is followed and onShown does
    // not fire from here.
    if (!layer || !section || !root) return undefined
    const onShown = () => setHasBeenShown(true)
    const onCrowded = () => camera.revealSelectedNode(nodeId)
    return followNode({ layer, section, root, nodeId, expanded, sceneStore, presentedFrames, onShown, onCrowded })
  }, [rootRef, nodeId, expanded, sceneStore, presentedFrames, camera])

  const focusRequest = useStore(productionEditors.focusRequest)
  // A request can arrive before the panel is visible. It then does nothing until hasBeenShown
  // turns true, which runs this effect again with the request still in the store.
  useEffect(() => {
    if (focusRequest?.nodeId !== nodeId || !hasBeenShown) return undefined
    // A node made out of view has no panel at first: the move towards it has left no room for one.
    camera.revealSelectedNode(nodeId)
    // The focus waits for the next frame, after the reveal has been asked for. The cleanup cancels
    // it, so an outdated request or a closed panel does not take the focus.
    const frame = requestAnimationFrame(() => promptRef.current?.focus())
    return () => cancelAnimationFrame(frame)
  }, [focusRequest, nodeId, hasBeenShown, camera])

  // Writes pending text before the composer changes the node. The result tells the prompt editor
  // whether the mention was accepted; a refusal leaves a notice, and a later success clears it.
  function mention(item: MentionItem, text: string): boolean {
    editor.write()
    const isAccepted = composer.addMention(nodeId, item, text) === 'accepted'
    picker.setNotice(isAccepted ? '' : '当前模型不能再加入这项参考素材。')
    return isAccepted
  }

  // Typing clears the picker's notice, which would otherwise go on hiding the plan's issue. The
  // cast is needed because TypeScript cannot check a literal against a patch whose kind is still
  // generic.
  function type(text: string): void {
    picker.setNotice('')
    if (prompt.onChange) prompt.onChange(text)
    else editor.edit({ prompt: text } as NodePatch<Kind>)
  }

  function openModelSettings(): void {
    // The link is gone once there is a model, so the dialog has to give the focus back to the prompt.
    promptRef.current?.focus()
    host.openModelSettings()
  }

  // Only media references count towards the shown capacity. Two images and one reference of a kind
  // that is not media read as 2, not 3.
  const mediaCount = references.filter((item) => isMediaKind(item.kind)).length
  const showsCount = mediaCount > 0 && intake.canAddReferences && (props.stripLayout ?? 'default') === 'default'
  // The strip stays while references are left even if the model takes no more, so they can still
  // be removed. An inactive editor passes neither handler, which leaves the strip for reading
  // only.
  const strip = (intake.canAddReferences || references.length > 0) && (
    <ReferenceStrip
      items={references}
      layout={props.stripLayout}
      hoverPreviewMode="viewport"
      onAddReference={active && intake.canAddReferences ? picker.open : undefined}
      onRemoveReference={
        active
          ? ({ sourceNodeId }) => {
              editor.write()
              composer.remove(nodeId, sourceNodeId)
            }
          : undefined
      }
    />
  )
  // A model without a nodeVisible flag counts as visible. A hidden one still counts when the draft
  // uses it, so a node with such a model is not told that models are missing.
  const hasModels = editor.models.some(({ id, nodeVisible }) => nodeVisible !== false || id === draft.modelId)
  // The picker's notice goes first, then the plan's issue, or the missing-model text if there is
  // no model to offer. The remedy belongs to the last two and is left out beside a notice.
  const sentence = picker.notice || (hasModels ? plan.issue : missingModelText(kind))
  const remedy = hasModels ? props.remedy : <TextAction onClick={openModelSettings}>打开模型设置</TextAction>

  // A caller's onBlur replaces the default write, so it has to write pending text itself if that
  // is wanted. Submitting from the prompt does nothing while the quote is cancelable, so it cannot
  // cancel a run by accident. Issues show only while the editor is active, and the picker's dialog
  // goes before the run question, as there is one overlay slot.
  return (
    <ProductionEditorShell
      kind={kind}
      nodeId={nodeId}
      expanded={expanded}
      layerRef={layerRef}
      sectionRef={sectionRef}
      onExpandedChange={setExpanded}
      onBlur={props.onBlur ?? (() => editor.write())}
      onLeave={focusCanvas}
      requirements={plan.requirements}
      usage={measurePromptUsage(plan.profile, draft.prompt)}
      issue={
        active &&
        sentence && (
          <>
            {sentence}
            {!picker.notice && remedy}
          </>
        )
      }
      referenceUsage={showsCount ? `${mediaCount} / ${intake.referenceCapacity}` : ''}
      capabilities={props.capabilities}
      references={props.summary ?? strip}
      prompt={
        <>
          <PromptEditor
            {...prompt}
            ref={promptRef}
            label={`${word}提示词`}
            value={draft.prompt}
            references={promptReferences}
            readOnly={!active || prompt.readOnly}
            onChange={type}
            onSubmit={() => !run.quote.cancelable && run.button.onInvoke()}
            onPasteFiles={(files) => !props.summary && void picker.upload(files)}
            readMentionGroups={() => (props.summary ? [] : composer.getContext(nodeId).mentionGroups)}
            onMention={mention}
          />
          {props.underPrompt && <div className="canvas-v3-production-prompt-extra">{props.underPrompt}</div>}
        </>
      }
      footer={
        <>
          {props.children}
          <ProductionFooterAction
            state={run.quote}
            action={
              <>
                {run.offerGiveUp && <TextAction onClick={run.offerGiveUp}>放弃上次结果</TextAction>}
                <ProductionActionButton {...run.button} />
              </>
            }
          />
        </>
      }
      overlay={picker.dialog || (run.question && <RunQuestion {...run.question} />)}
    />
  )
}
