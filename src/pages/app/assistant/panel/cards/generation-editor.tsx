/*
 * Lets the user change the prompt, model, specification and parameters of a planned generation and
 * ask for a new quote. `choicesOf` turns the page catalog into models with their specifications,
 * each with the input profile that governs its fields. `edit` holds the whole selection; a change
 * of model or specification passes through `choose`, which fits the parameters to the new profile,
 * while single fields go through `setParameter`. `ParameterField` draws the control for a
 * parameter from its rule. The selection leaves the form only when the user asks for the new
 * quote.
 */
import { useMemo, useState } from 'react'
import { utf8Length } from '#primitives'
import type { GenerationEditorProjection } from '#shared/assistant/formats/generation-editor.ts'
import { listPageCatalogModels, type PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import type { GenerationInputProfile } from '#shared/models/inputs/input-hints.ts'
import type { ParameterDescriptor, ParameterValue } from '#shared/models/inputs/input-profile.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { unique } from '#shared/kit/values.ts'
import { Button } from '#pages/ui/button.tsx'
import { Select, Switch, TextArea, TextInput } from '#pages/ui/field.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useSurface } from '../surface.ts'
import { DecisionButton, DecisionCard } from './decision.tsx'

/**
 * A parameter without an entry here is still shown, under its raw name.
 */
const LABELS: Readonly<Record<string, string>> = {
  aspectRatio: '比例',
  imageCount: '张数',
  durationSeconds: '时长（秒）',
  audioEnabled: '生成声音',
  videoInputMode: '参考方式',
  voice: '声音',
  format: '格式',
  speed: '语速',
  pitch: '音调',
  volume: '音量',
  language: '语言',
  voiceDescription: '声音描述',
  instrumental: '纯音乐',
  imageWeight: '参考图权重',
  stylize: '风格化',
  chaos: '多样性',
  raw: '原始风格',
  seed: '种子',
  weird: '奇异度',
}

/** A consent is asked for on a card of its own. */
const NOT_EDITED = ['authorizedVoiceClone']

/**
 * One entry of the model list; `modelId` and `specId` are the values that end up in the edited
 * selection.
 */
interface Choice {
  readonly modelId: string
  readonly title: string
  readonly specs: readonly {
    readonly specId: string
    readonly label: string
    readonly profile: GenerationInputProfile
    /** How the user reads the values of its parameters. */
    readonly valueLabels: Readonly<Record<string, string>>
  }[]
}

/**
 * Builds the lists for both selects from the catalog, limited to profiles for the same operation.
 * The current selection is in the result in either case, so the list has at least one model and
 * each model at least one specification; the component relies on that for its `[0]!` fallbacks.
 */
function choicesOf(
  models: readonly PageCatalogModel[],
  { operation, profile, selection }: GenerationEditorProjection,
): readonly Choice[] {
  const choices = models.flatMap((model): Choice[] => {
    // The runtime id goes first because it is compared with `selection.modelId` below.
    const modelId = model.runtimeModelId ?? model.id
    const profiles = model.generationInputHints?.profiles.filter((each) => each.operation === operation) ?? []
    // Several profiles may name the same specification; it is listed once, with the first of them.
    const specs = unique(profiles.map(({ specId }) => specId)).map((specId) => {
      const spec = model.specs.find(({ id }) => id === specId)
      const { voiceOptions = [], formatOptions = [] } = spec?.audioControls ?? {}
      // The specification now in use takes the profile that came with the editor, and the others
      // take theirs from the catalog. The `!` holds because each `specId` was read from
      // `profiles`.
      return {
        specId,
        label: spec?.label ?? specId,
        profile:
          specId === selection.specId && modelId === selection.modelId
            ? profile
            : profiles.find((each) => each.specId === specId)!,
        valueLabels: Object.fromEntries([...voiceOptions, ...formatOptions].map(({ value, label }) => [value, label])),
      }
    })
    // A model with no profile for this operation is left out.
    return specs.length > 0 ? [{ modelId, title: model.title, specs }] : []
  })
  // Model and specification must both match: a known model with an unknown specification counts as
  // not listed.
  const isListed = choices.some(
    (each) => each.modelId === selection.modelId && each.specs.some(({ specId }) => specId === selection.specId),
  )
  // Stands in for a selection that the catalog does not offer, so that the form can show what is
  // chosen now. Without value labels its options fall back to the general ones or to the raw
  // value.
  const current = {
    modelId: selection.modelId,
    title: '当前模型',
    specs: [{ specId: selection.specId, label: '当前规格', profile, valueLabels: {} }],
  }
  // The catalog's own entry for the selected model is removed here, since two entries with one id
  // would make the lookups by id find just the first.
  return isListed ? choices : [current, ...choices.filter(({ modelId }) => modelId !== selection.modelId)]
}

/** Values that the profile still accepts stay; the others go back to its defaults. */
function fittingParameters(profile: GenerationInputProfile, current: Readonly<Record<string, ParameterValue>>) {
  // Going through the schema rather than the current values drops parameters that the new profile
  // does not know.
  const entries = Object.entries(profile.parameterSchema).flatMap(([name, rule]): [string, ParameterValue][] => {
    const value = current[name]
    // With a range of 0 to 100, a value of 40 stays and 150 goes back to the default. A missing
    // value does not pass the number or text check, and text passes whatever its content.
    const fits =
      rule.type === 'enum'
        ? rule.values.includes(value!)
        : rule.type === 'number'
          ? typeof value === 'number' && value >= rule.min && value <= rule.max
          : typeof value === 'string'
    const kept = fits ? value! : rule.default
    // A null default means there is nothing to set, so the parameter is left out of the selection
    // altogether.
    return kept === null ? [] : [[name, kept]]
  })
  return Object.fromEntries(entries)
}

interface GenerationEditorProps {
  readonly editor: GenerationEditorProjection
  readonly runId: string
  readonly onClose: () => void
}

/** The generation is planned and quoted anew with what is chosen here; nothing is spent. */
export function GenerationEditor({ editor, runId, onClose }: GenerationEditorProps) {
  const { assistant, settings } = useSurface()
  const { model } = useStore(settings)
  // The part before the first dot is the media kind: "image.x" would give "image".
  const kind = editor.operation.split('.')[0] as MediaKind
  const choices = useMemo(() => choicesOf(listPageCatalogModels(model, kind), editor), [editor, kind, model])
  // Read from the editor at mount only. Going back unmounts the form, so unsent changes are gone
  // when it is opened again.
  const [edit, setEdit] = useState(editor.selection)
  const chosen = choices.find(({ modelId }) => modelId === edit.modelId) ?? choices[0]!
  const spec = chosen.specs.find(({ specId }) => specId === edit.specId) ?? chosen.specs[0]!
  const { inputLimits, parameterSchema } = spec.profile
  // The limit is in bytes, not characters: a common Chinese character takes three bytes in UTF-8,
  // so 100 of them count as 300.
  const isTooLong = utf8Length(edit.prompt) > inputLimits.maxPromptUtf8Bytes
  // A prompt of only spaces counts as empty, which some profiles allow.
  const isMissing = edit.prompt.trim() === '' && !inputLimits.allowEmptyPrompt

  // Switches model, specification and parameters in one update, so the three do not get out of
  // step. Without a `specId`, as after a change of model, the model's first specification is
  // taken. The prompt is kept, and its length is then measured against the new profile's limit.
  function choose(modelId: string, specId?: string): void {
    const { specs } = choices.find((each) => each.modelId === modelId)!
    const next = specs.find((each) => each.specId === specId) ?? specs[0]!
    setEdit({ ...edit, modelId, specId: next.specId, parameters: fittingParameters(next.profile, edit.parameters) })
  }
  const setParameter = (name: string, value: ParameterValue) =>
    setEdit({ ...edit, parameters: { ...edit.parameters, [name]: value } })

  return (
    <DecisionCard
      title="修改这次生成"
      actions={
        <>
          <Button onClick={onClose}>返回</Button>
          <DecisionButton
            variant="primary"
            label="按修改重新报价"
            disabled={isTooLong || isMissing}
            decide={async () => (await assistant.tasks.editGeneration(runId, editor.confirmationId, edit)) && onClose()}
          />
        </>
      }
    >
      <div className="chat-edit">
        <label className="chat-edit-wide">
          提示词
          <TextArea
            autoFocus
            rows={4}
            aria-invalid={isTooLong || undefined}
            value={edit.prompt}
            onChange={(event) => setEdit({ ...edit, prompt: event.target.value })}
          />
          {isTooLong && <small role="alert">提示词超过了这个模型的上限，请删减。</small>}
        </label>
        <label>
          模型
          <Select
            label="模型"
            value={chosen.modelId}
            options={choices.map(({ modelId, title }) => ({ value: modelId, label: title }))}
            onChange={(modelId) => choose(modelId)}
          />
        </label>
        <label>
          规格
          <Select
            label="规格"
            value={spec.specId}
            options={chosen.specs.map(({ specId, label }) => ({ value: specId, label }))}
            onChange={(specId) => choose(chosen.modelId, specId)}
          />
        </label>
        {Object.entries(parameterSchema)
          .filter(([name]) => !NOT_EDITED.includes(name))
          .map(([name, rule]) => (
            <label key={name}>
              {LABELS[name] ?? name}
              <ParameterField
                label={LABELS[name] ?? name}
                rule={rule}
                valueLabels={spec.valueLabels}
                value={edit.parameters[name] ?? rule.default ?? ''}
                onChange={(value) => setParameter(name, value)}
              />
            </label>
          ))}
      </div>
    </DecisionCard>
  )
}

interface ParameterFieldProps {
  readonly label: string
  readonly rule: ParameterDescriptor
  readonly valueLabels: Readonly<Record<string, string>>
  readonly value: ParameterValue
  readonly onChange: (value: ParameterValue) => void
}

/**
 * Used for values that the specification has no label for; after it comes the raw value.
 */
const VALUE_LABELS: Readonly<Record<string, string>> = { true: '是', false: '否', auto: '自动' }

function ParameterField({ label, rule, valueLabels, value, onChange }: ParameterFieldProps) {
  // An enum whose current value is a boolean becomes a switch, any other a select. The select
  // deals in strings, so the picked text is matched back to the entry in `rule.values`: a choice
  // of 2 is reported as the number 2, not as "2".
  if (rule.type === 'enum') {
    if (typeof value === 'boolean') return <Switch label={label} value={value} onChange={onChange} />
    return (
      <Select
        label={label}
        value={String(value)}
        options={rule.values.map((each) => ({
          value: String(each),
          label: valueLabels[String(each)] ?? VALUE_LABELS[String(each)] ?? String(each),
        }))}
        onChange={(text) => onChange(rule.values.find((each) => String(each) === text)!)}
      />
    )
  }
  if (rule.type === 'text') {
    return <TextInput aria-label={label} value={String(value)} onChange={(event) => onChange(event.target.value)} />
  }
  // The step follows from the precision: 0 gives steps of 1, and 2 gives steps of 0.01.
  return (
    <TextInput
      type="number"
      aria-label={label}
      min={rule.min}
      max={rule.max}
      step={10 ** -rule.precision}
      value={Number(value)}
      onChange={({ target }) => {
        // An emptied field yields NaN and is ignored, so the last number stays in the selection.
        // Others are pulled into the range: with 0.5 to 2, typing 3 reports 2.
        if (Number.isFinite(target.valueAsNumber))
          onChange(Math.min(rule.max, Math.max(rule.min, target.valueAsNumber)))
      }}
    />
  )
}
