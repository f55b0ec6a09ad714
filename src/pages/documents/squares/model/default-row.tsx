/*
 * Renders the row where a user picks the default model, line and spec for one content kind. The
 * stored choice holds only ids, so each render resolves them against the current models, and the
 * selects, the price and the hints follow from what was found. The row keeps no state of its own:
 * a change leaves through `tell` as a `make-default` intent and shows once new props arrive. A
 * line id is sent with its model id, and a spec id with both, because each is looked up inside the
 * one above it.
 */
import { AudioLines, Clapperboard, Image } from 'lucide-react'
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import type { SquareModel, SquareModelChoice, SquareModelGroup } from '#shared/bridge/squares.ts'
import { Button } from '#pages/ui/button.tsx'
import { Select } from '#pages/ui/field.tsx'
import type { Tell } from '../square.tsx'

const ICONS = { image: Image, video: Clapperboard, audio: AudioLines }

/**
 * Resolves from the model down to the spec; a level that is not found leaves those below it
 * undefined. An absent `lineId` matches a line whose own `id` is undefined, so `{ modelId }` alone
 * finds such a line if the model has one, and the row then shows the automatic label instead of a
 * line select.
 */
function lookUp(models: readonly SquareModel[], choice: SquareModelChoice | undefined) {
  const model = models.find(({ id }) => id === choice?.modelId)
  const line = model?.lines.find(({ id }) => id === choice?.lineId)
  return { model, line, spec: line?.specs.find(({ id }) => id === choice?.specId) }
}

/** One kind's default: model, line and spec side by side, with the price that follows from them. */
export function DefaultRow({ group, tell }: { readonly group: SquareModelGroup; readonly tell: Tell }) {
  const { kind, models, defaultChoice, lastChoice } = group
  const [word, Icon] = [CONTENT_KIND_LABELS[kind], ICONS[kind]]
  const { model, line, spec } = lookUp(models, defaultChoice)
  const choose = (choice: SquareModelChoice) => tell({ action: 'make-default', ...choice })

  // Keeps the chosen spec if the new line has one with the same id, else takes the line's first.
  // With `b` chosen, a line with `a, b` keeps `b` and one with `a, c` gets `a`. A line without
  // specs sends an undefined `specId`.
  function chooseLine({ id: modelId, lines }: SquareModel, lineId: string) {
    const specs = lines.find(({ id }) => id === lineId)?.specs ?? []
    choose({ modelId, lineId, specId: (specs.find(({ id }) => id === spec?.id) ?? specs[0])?.id })
  }

  return (
    <div className="model-default" role="group" aria-label={word}>
      <strong>
        <Icon aria-hidden />
        {word}
      </strong>
      <Select
        label={`默认${word}模型`}
        placeholder="选择一个模型"
        value={model?.id ?? ''}
        options={models.map(({ id, title, available }) => ({ value: id, label: title, disabled: !available }))}
        onChange={(modelId) => choose({ modelId })}
      />
      {model && line?.id === undefined && <span className="model-automatic-line">自动选择线路</span>}
      {model && line?.id !== undefined && (
        <Select
          label={`默认${word}线路`}
          value={line.id}
          options={model.lines.map(({ id = '', name = '' }) => ({ value: id, label: name }))}
          onChange={(lineId) => chooseLine(model, lineId)}
        />
      )}
      {model && line && (
        <Select
          label={`默认${word}规格`}
          placeholder="选择规格"
          value={spec?.id ?? ''}
          options={line.specs.map(({ id, label }) => ({ value: id, label }))}
          onChange={(specId) => choose({ modelId: model.id, lineId: line.id, specId })}
        />
      )}
      {model ? (
        <output>{model.available ? spec?.price : '暂不可用'}</output>
      ) : (
        <span className="model-missing">{`${word}节点还没有模型，选择后即可生成。`}</span>
      )}
      {defaultChoice && lastChoice && (
        <p>
          <span className="ui-ellipsis">{`新节点现在沿用你上次在节点里选的“${describeChoice(models, lastChoice)}”。`}</span>
          <Button variant="quiet" size="small" onClick={() => choose(defaultChoice)}>
            改用默认
          </Button>
        </p>
      )}
    </div>
  )
}

/**
 * Skips missing parts, so a line without a name leaves just title and spec, and a model that is no
 * longer listed gives an empty text.
 */
function describeChoice(models: readonly SquareModel[], choice: SquareModelChoice): string {
  const { model, line, spec } = lookUp(models, choice)
  return [model?.title, line?.name, spec?.label].filter(Boolean).join('，')
}
