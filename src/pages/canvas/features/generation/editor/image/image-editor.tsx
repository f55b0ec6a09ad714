/*
 * Renders the editor of an image node: prompt, settings and the hints around them. useNodeEditor
 * supplies the draft and the ways to change it, planImageRun works out from it what would run and
 * what blocks the run, and both are handed to the panel. Choices in the settings go through
 * imageChoicePatch, so a change of model or line carries its dependent fields along in one patch.
 * A node with a stored MJ action shows no settings, as the action brings its own.
 */
import { useMemo, useState } from 'react'
import { isMidjourneyModel } from '#shared/generation/catalog/midjourney-specs.ts'
import { editedPrompt } from '#shared/models/midjourney/action-draft.ts'
import { pickValues } from '#shared/models/midjourney/image-controls.ts'
import { Button } from '#pages/ui/button.tsx'
import { joinParts } from '../../references/reference-views.ts'
import { Dropdown } from '../controls/dropdown.tsx'
import { CANDIDATE_SPEC_TITLE, GenerationSpecPicker, RatioMark } from '../controls/spec-picker.tsx'
import { EditorPanel, labelOf, ModelChoice, TextAction } from '../editor-panel.tsx'
import { useNodeEditor, type NodeEditor } from '../use-node-editor.ts'
import { checkSavedParameters, NO_CONTROL_VALUES } from './image-draft.ts'
import { ImageGenerationControls } from './image-generation-controls.tsx'
import { imageChoicePatch, planImageRun } from './image-plan.ts'
import { MjActionSummary } from './mj-action.tsx'

interface ImageSettingsProps {
  readonly editor: NodeEditor<'image'>
  /**
   * Typed from planImageRun itself, so the settings follow whatever that function returns.
   */
  readonly plan: ReturnType<typeof planImageRun>
  readonly onValidityChange: (isValid: boolean) => void
}

function ImageSettings({ editor, plan: { resolution, controlsProfile }, onValidityChange }: ImageSettingsProps) {
  const { selection, selectedModel, specOptions, aspectOptions } = resolution
  const values = pickValues(editor.draft)
  // The change is laid over the resolved selection, not over the saved fields, so imageChoicePatch
  // gets a complete wish even when the node's saved ids no longer resolve.
  const choose = (change: Partial<typeof selection>) => imageChoicePatch(editor.models, { ...selection, ...change })
  // Without a controls profile there are no parameter fields and no reset button. The button is
  // disabled while the draft holds no saved value, as the fields then show the defaults of the
  // rules.
  const parameters = controlsProfile && (
    <>
      <ImageGenerationControls
        profile={controlsProfile}
        values={values}
        onChange={editor.edit}
        onValidityChange={onValidityChange}
      />
      <Button size="small" disabled={Object.keys(values).length === 0} onClick={() => editor.choose(NO_CONTROL_VALUES)}>
        恢复默认参数
      </Button>
    </>
  )
  // A new model starts without the old parameters, line and spec, whereas a new line or spec
  // leaves the parameters alone. Picking a ratio also marks it as explicit; a ratio that merely
  // falls back after another choice gets no such mark from here.
  return (
    <>
      <ModelChoice
        editor={editor}
        {...resolution}
        onModelSelect={(modelId) =>
          editor.choose({ ...NO_CONTROL_VALUES, ...choose({ modelId, lineId: undefined, specId: '' }) })
        }
        onLineSelect={(lineId) => editor.choose(choose({ lineId }))}
      />
      {selectedModel && (
        <Dropdown
          {...editor.dropdown('settings')}
          label="图片规格和比例"
          text={joinParts(
            labelOf(aspectOptions, selection.aspectRatio),
            labelOf(specOptions, selection.specId) || '选择规格',
          )}
          icon={<RatioMark ratio={selection.aspectRatio} />}
          popup="dialog"
        >
          <GenerationSpecPicker
            specTitle={controlsProfile || isMidjourneyModel(selectedModel) ? CANDIDATE_SPEC_TITLE : undefined}
            specOptions={specOptions}
            aspectOptions={aspectOptions}
            specId={selection.specId}
            aspectRatio={selection.aspectRatio}
            parameters={parameters}
            onSpecSelect={(specId) => editor.choose(choose({ specId }))}
            onAspectSelect={(aspectRatio) =>
              editor.choose({ ...choose({ aspectRatio }), aspectRatioAuthority: 'explicit' })
            }
          />
        </Dropdown>
      )}
    </>
  )
}

/**
 * Typing leaves native parameters in the prompt; they are moved when the panel loses focus. If
 * they parse, the whole plan.patch is written, otherwise only the archive of the prompt, so faulty
 * text stays as typed. An inactive editor writes an empty patch.
 */
export function ImageProductionEditor({ nodeId }: { readonly nodeId: string }) {
  const editor = useNodeEditor('image', nodeId)
  const { draft, edit, write } = editor
  // Kept apart from the draft, since it reflects what the parameter fields report about their
  // input. The controls report true on unmounting, so a field that has left the screen cannot go
  // on blocking the run.
  const [areControlsValid, setControlsValid] = useState(true)
  const plan = planImageRun(editor)
  const { action, applied, controlsProfile } = plan
  const { generationPreset, mjActionJson, mjPromptOriginal } = draft
  // The panel wants the preset under id, while the node stores presetId. The memo keeps one object
  // for as long as the stored preset stays the same.
  const preset = useMemo(
    () => generationPreset && { ...generationPreset, id: generationPreset.presetId },
    [generationPreset],
  )

  // With a stored action the prompt and the action's record change in a single edit; editedPrompt
  // gets the old and the new text, so draft.prompt must still be the old one here.
  function type(prompt: string): void {
    edit({ prompt, ...(mjActionJson && { mjActionJson: editedPrompt(mjActionJson, draft.prompt, prompt) }) })
  }

  /** Native parameters move into the settings once the writing pauses for something else. */
  const settle = () => write(editor.active ? (applied.parse.kind === 'valid' ? plan.patch : applied.archive) : {})
  // The original can be restored only while the prompt holds no parameters. Text typed with new
  // ones, valid or not, hides the offer until it has been settled or corrected.
  const canRestore = editor.active && controlsProfile && mjPromptOriginal && applied.parse.kind === 'none'

  // The spreads after plan override it: the restore offer takes the place of the requirements, and
  // an invalid parameter field replaces plan.missing, even if that was about an empty prompt.
  return (
    <EditorPanel
      editor={editor}
      plan={{
        ...plan,
        ...(canRestore && { requirements: '' }),
        ...(!areControlsValid && { missing: '请先修正参数。' }),
      }}
      prompt={{
        placeholder: controlsProfile
          ? '描述想要的画面，末尾可加参数，例如 --ar 16:9'
          : '描述想要的画面，输入 @ 引用画布上的素材',
        preset,
        readOnly: action.readOnly,
        onChange: type,
        onPresetRemoved: () => edit({ generationPreset: undefined }),
      }}
      onBlur={settle}
      summary={
        action.present && editor.references.length === 0 ? (
          <MjActionSummary state={action} modelTitle={plan.resolution.selectedModel?.title} />
        ) : undefined
      }
      underPrompt={
        canRestore && (
          <>
            已保留解析参数前的提示词。
            <TextAction onClick={() => write({ prompt: mjPromptOriginal, mjPromptOriginal: undefined })}>
              恢复原文
            </TextAction>
          </>
        )
      }
      remedy={
        plan.issue === checkSavedParameters(controlsProfile, draft) && (
          <TextAction onClick={() => editor.choose(NO_CONTROL_VALUES)}>恢复默认参数</TextAction>
        )
      }
    >
      {!action.present && <ImageSettings editor={editor} plan={plan} onValidityChange={setControlsValid} />}
    </EditorPanel>
  )
}
