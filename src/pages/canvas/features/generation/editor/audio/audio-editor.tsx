/*
 * Renders the editor panel for one audio node. On each render the plan is computed from the editor
 * state, and its resolution drives the placeholder, the extra voice field, the capability rail,
 * the model choice and the settings, so they all reflect the same operation. Choices go back
 * through the editor as patches built by the plan module, which also drop settings foreign to the
 * new operation.
 */
import type { AudioCapability } from '#shared/generation/capabilities/audio-rules.ts'
import { Switch, TextInput } from '#pages/ui/field.tsx'
import { ProductionCapabilityRail } from '../controls/capability-rail.tsx'
import { EditorPanel, ModelChoice } from '../editor-panel.tsx'
import { useNodeEditor, type NodeEditor } from '../use-node-editor.ts'
import { audioModelPatch, audioRoutePatch, planAudioRun } from './audio-plan.ts'
import { AudioSettings } from './audio-settings.tsx'

const PLACEHOLDERS: Readonly<Record<AudioCapability, string>> = {
  speech: '输入要朗读的文字',
  generate: '描述想要的声音或音乐',
  transcribe: '转写只需要音频，文字会生成到新的文本节点',
  'voice-clone': '输入要用这个音色朗读的文字',
  'voice-design': '输入用于试听这个音色的文字',
}

function voiceField({ draft, active, edit, write }: NodeEditor<'audio'>, operation: AudioCapability) {
  if (operation === 'voice-design') {
    return (
      <TextInput
        aria-label="音色描述"
        placeholder="音色描述，例如：温柔沉稳的青年女声，语速偏慢"
        disabled={!active}
        value={draft.voiceDescription ?? ''}
        onChange={(event) => edit({ voiceDescription: event.target.value })}
      />
    )
  }
  // For other operations this is false, which React renders as nothing.
  return (
    operation === 'voice-clone' && (
      <Switch
        showLabel
        label="我已获得这段声音的使用授权"
        disabled={!active}
        value={draft.authorizedVoiceClone === true}
        onChange={(authorizedVoiceClone) => write({ authorizedVoiceClone })}
      />
    )
  )
}

export function AudioProductionEditor({ nodeId }: { readonly nodeId: string }) {
  const editor = useNodeEditor('audio', nodeId)
  const plan = planAudioRun(editor)
  const { catalogModel, capabilityKind, capabilityOptions, selection, selectedSpecId } = plan.resolution

  function chooseModel(modelId: string): void {
    // A null patch means the model cannot be run, and the node then keeps its present model.
    const patch = audioModelPatch(editor.models, modelId)
    if (patch) editor.choose(patch)
  }

  // The change is laid over the current selection: with line A and spec S selected, choosing line
  // B asks for B with S, and the patch builder resolves that pair. The capability rail passes spec
  // ids, so choosing a purpose is choosing a spec.
  function chooseRoute(change: { readonly lineId?: string; readonly specId?: string }): void {
    if (catalogModel) editor.choose(audioRoutePatch(catalogModel, editor.draft, { ...selection, ...change }))
  }

  return (
    <EditorPanel
      editor={editor}
      plan={plan}
      prompt={{ placeholder: PLACEHOLDERS[capabilityKind] }}
      underPrompt={voiceField(editor, capabilityKind)}
      capabilities={
        capabilityOptions.length > 0 && (
          <ProductionCapabilityRail
            active={editor.active}
            label="音频用途"
            options={capabilityOptions.map(({ value, label, meta }) => ({
              value,
              label,
              summary: meta === label ? undefined : meta,
              selected: value === selectedSpecId,
            }))}
            onSelect={({ value }) => chooseRoute({ specId: value })}
          />
        )
      }
    >
      <ModelChoice
        editor={editor}
        {...plan.resolution}
        onModelSelect={chooseModel}
        onLineSelect={(lineId) => chooseRoute({ lineId })}
      />
      <AudioSettings editor={editor} plan={plan} />
    </EditorPanel>
  )
}
