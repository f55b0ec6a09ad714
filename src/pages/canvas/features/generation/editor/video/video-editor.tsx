/*
 * Draws the editor of a video node, from model and line to mode, spec, ratio, duration and sound.
 * planVideoRun settles the draft against the models and references at each render, so the controls
 * show the resolved selection and not the raw fields. A control reports only what it changed;
 * videoChoicePatch turns that into a full set of node fields, and editor.choose writes them at
 * once. The written node data then feed the next plan.
 */
import {
  applyVideoCapabilityOption,
  type VideoResolution,
  type VideoSelection,
} from '#shared/generation/selection/video-selection.ts'
import { Switch } from '#pages/ui/field.tsx'
import { joinParts } from '../../references/reference-views.ts'
import { ProductionCapabilityRail } from '../controls/capability-rail.tsx'
import { Dropdown, type OpenState } from '../controls/dropdown.tsx'
import { GenerationSpecPicker, RatioMark, SettingsSection } from '../controls/spec-picker.tsx'
import { EditorPanel, labelOf, ModelChoice } from '../editor-panel.tsx'
import { useNodeEditor } from '../use-node-editor.ts'
import { VideoDurationSlider } from './duration-slider.tsx'
import { planVideoRun, videoChoicePatch } from './video-plan.ts'

/**
 * The open state passes through to the dropdown as it is. A change holds only the fields that were
 * touched; videoChoicePatch fills in the others from the draft.
 */
interface VideoSettingsProps extends OpenState {
  readonly resolution: VideoResolution
  readonly onChoose: (change: Partial<VideoSelection>) => void
}

function VideoSettings({ resolution, onChoose, ...openState }: VideoSettingsProps) {
  const { selection, specOptions, aspectOptions, durationOptions, canGenerateAudio, canUseAudioOutput } = resolution
  // A note that is not empty also disables the sound switch. The message from the resolution comes
  // first; the fixed sentence is used only if there is none and the sound output cannot be chosen.
  const soundNote = resolution.audioOutputBlockedMessage || (canUseAudioOutput ? '' : '当前规格的声音设置是固定的。')
  // Without a label for the spec the summary asks for one, and the sound part is false where the
  // selection cannot generate audio.
  const summary = joinParts(
    labelOf(aspectOptions, selection.aspectRatio),
    labelOf(specOptions, selection.specId) || '选择规格',
    labelOf(durationOptions, selection.durationId),
    canGenerateAudio && (selection.generateAudio ? '有声' : '无声'),
  )
  return (
    <Dropdown
      {...openState}
      label="视频规格和比例"
      text={summary}
      icon={<RatioMark ratio={selection.aspectRatio} />}
      popup="dialog"
    >
      <GenerationSpecPicker
        specOptions={specOptions}
        aspectOptions={aspectOptions}
        specId={selection.specId}
        aspectRatio={selection.aspectRatio}
        onSpecSelect={(specId) => onChoose({ specId })}
        onAspectSelect={(aspectRatio) => onChoose({ aspectRatio })}
      />
      <VideoDurationSlider
        options={durationOptions}
        selected={selection.durationId}
        onSelect={(durationId) => onChoose({ durationId })}
      />
      {canGenerateAudio && (
        <SettingsSection>
          <div className="settings-row">
            <span>生成声音</span>
            <Switch
              label="生成声音"
              value={selection.generateAudio}
              disabled={soundNote !== ''}
              onChange={(generateAudio) => onChoose({ generateAudio })}
            />
          </div>
          {soundNote && <small>{soundNote}</small>}
        </SettingsSection>
      )}
    </Dropdown>
  )
}

export function VideoProductionEditor({ nodeId }: { readonly nodeId: string }) {
  const editor = useNodeEditor('video', nodeId)
  const plan = planVideoRun(editor)
  const { resolution } = plan

  function choose(change: Partial<VideoSelection>): void {
    // The ratio counts as explicit only when the change itself names one. If a new model or spec
    // forces another ratio, videoChoicePatch swaps it and the stored authority stays as it was.
    editor.choose({
      ...videoChoicePatch(editor, change),
      ...(change.aspectRatio && { aspectRatioAuthority: 'explicit' }),
    })
  }

  function chooseMode(mode: string): void {
    const { inputMode, referenceMode } = applyVideoCapabilityOption(editor.models, resolution.selection, mode, {
      referenceItems: editor.references,
    })
    // Both keys are passed even when one is undefined. The change is spread over the settled
    // selection, so an undefined mode replaces the old one, while a missing key would let it
    // stand.
    choose({ inputMode, referenceMode })
  }

  // Choosing a model also clears the line and the spec, so ids that belong to the previous model
  // do not enter the resolution of the new one.
  return (
    <EditorPanel
      editor={editor}
      plan={plan}
      prompt={{ placeholder: '描述画面、动作和镜头运动，输入 @ 引用画布上的素材' }}
      stripLayout={plan.stripLayout}
      capabilities={
        plan.modeOptions.length > 0 && (
          <ProductionCapabilityRail
            active={editor.active}
            label="视频生成方式"
            options={plan.modeOptions}
            onSelect={({ value }) => chooseMode(value)}
          />
        )
      }
    >
      <ModelChoice
        editor={editor}
        {...resolution}
        onModelSelect={(modelId) => choose({ modelId, lineId: undefined, specId: '' })}
        onLineSelect={(lineId) => choose({ lineId })}
      />
      {resolution.selectedModel && (
        <VideoSettings {...editor.dropdown('settings')} resolution={resolution} onChoose={choose} />
      )}
    </EditorPanel>
  )
}
