/*
 * Shows the controls of one adjustment and, below them, its limits and its place in the order.
 * Controls report in two ways: `show` while something is being moved, which only previews a
 * document made for it, and `change` when it is done, which alters the layer. Both build that
 * layer with the same function, so the preview and the result agree. The buttons below skip the
 * preview and change the layer directly with the functions from adjusting.ts.
 */
import { ArrowDown, ArrowUp, Trash2 } from 'lucide-react'
import { type ComponentType, useState } from 'react'
import type { ToneAdjustment, ToneKind, ToneParameters } from '#shared/extensions/editor/parameters/types.ts'
import { Button, IconButton } from '../../../ui/button.tsx'
import { useStore } from '../../../ui/use-store.ts'
import { updateLayer } from '../../document/layers.ts'
import type { Layer, LayerAdjustment } from '../../document/types.ts'
import type { Editor } from '../../editor/types.ts'
import { selectionAsMask } from '../../layers/commands.ts'
import {
  invertedLimit,
  selectLimit,
  withChange,
  withLimit,
  withMoved,
  withoutAdjustment,
  workingSize,
} from './adjusting.ts'
import { CurveFields } from './curve-fields.tsx'
import { type FieldsProps, isSame } from './fields.ts'
import { GradientFields } from './gradient-fields.tsx'
import { useHistogram } from './histogram.ts'
import { KINDS } from './kinds.ts'
import { LevelsFields } from './levels-fields.tsx'
import { PlainFields } from './plain-fields.tsx'

/**
 * Kinds that are missing here get the plain fields.
 */
const OWN_FIELDS: { readonly [Kind in ToneKind]?: ComponentType<FieldsProps<Kind>> } = {
  levels: LevelsFields,
  curves: CurveFields,
  gradientMap: GradientFields,
}

interface AdjustmentProps {
  readonly editor: Editor
  readonly layer: Layer
  readonly adjustment: LayerAdjustment
}

export function AdjustmentEditor({ editor, layer, adjustment }: AdjustmentProps) {
  const { kind, parameters } = adjustment.adjustment
  // The values under the pointer during a move, null at rest. They are kept here because a preview
  // leaves `adjustment` as it was.
  const [moving, setMoving] = useState<ToneParameters[ToneKind] | null>(null)
  const histogram = useHistogram(editor, layer, adjustment)

  const changed = (next: ToneParameters[ToneKind]) => {
    // A gradient of dots spans the layer as it is now.
    const { width, height } = workingSize(layer)
    // The size is written anew with each change, so a layer that has grown from 400 to 600 wide
    // since the adjustment was added gets 600 here.
    const fitted = kind === 'toneGradient' ? { ...next, width, height } : next
    // Kind and parameters are replaced together; whether it is enabled and what it is limited to
    // stay as they are.
    return withChange(adjustment.id, (each) => ({
      ...each,
      adjustment: { kind, parameters: fitted } as ToneAdjustment,
    }))
  }
  // `parameters` holds the settled values and `shown` the moving ones. Controls that reckon from
  // the settled values do not add up the steps of a move.
  const fields: FieldsProps<ToneKind> = {
    parameters,
    shown: moving ?? parameters,
    histogram,
    // Starts from the latest document each time, not from the last preview, so previews do not
    // pile up.
    show(next) {
      setMoving(next)
      editor.preview(updateLayer(editor.state.getSnapshot().document, layer.id, changed(next)))
    },
    // Ends the move first, so `shown` falls back to the settled values. When the control came back
    // to where it began, the preview is dropped and the layer is not changed.
    change(next) {
      setMoving(null)
      if (isSame(next, parameters)) editor.preview(null)
      else editor.changeLayer(KINDS[kind].label, layer.id, changed(next))
    },
  }
  // The types cannot tell that the component found under `kind` belongs to these parameters, so
  // the cast says so.
  const Own = OWN_FIELDS[kind] as ComponentType<FieldsProps<ToneKind>> | undefined
  return (
    <div className="editor-adjustment">
      {Own ? <Own {...fields} /> : <PlainFields kind={kind} {...fields} />}
      <Limit editor={editor} layer={layer} adjustment={adjustment} />
    </div>
  )
}

/** Where it works and when. */
function Limit({ editor, layer, adjustment }: AdjustmentProps) {
  // The button that limits to the selection is disabled without one, which is why its handler may
  // take the selection as given.
  const { selection } = useStore(editor.state)
  const { id, mask } = adjustment
  // Found by identity, so `adjustment` must be the very object from this layer's list. A copy
  // would give -1, and both arrows would be enabled.
  const place = layer.adjustments.indexOf(adjustment)
  // `how` receives the layer as it is at the time of the change, so the buttons need not rely on
  // the one that was drawn.
  const change = (label: string, how: (now: Layer) => Layer) => editor.changeLayer(label, layer.id, how)
  // A pixel layer with a projection cannot load its limit as a selection: `selectLimit` only
  // shifts the mask by the layer's place and would miss the distortion.
  return (
    <>
      {mask && (
        <div className="editor-row">
          <Button size="small" onClick={() => change('反转调整范围', withLimit(id, invertedLimit))}>
            反转范围
          </Button>
          {(layer.kind === 'group' || !layer.projection) && (
            <Button size="small" onClick={() => selectLimit(editor, layer, mask)}>
              载入选区
            </Button>
          )}
          <Button
            size="small"
            onClick={() =>
              change(
                '取消调整范围',
                withLimit(id, () => null),
              )
            }
          >
            调整全部
          </Button>
        </div>
      )}
      <div className="editor-row">
        <Button
          size="small"
          disabled={!selection}
          title={selection ? '只调整选中的部分' : '先用选区工具选出要调整的部分'}
          onClick={() =>
            change(
              '调整范围',
              withLimit(id, (now) => selectionAsMask(now, selection!)),
            )
          }
        >
          限于选区
        </Button>
        <span className="editor-space" />
        <IconButton
          icon={ArrowUp}
          label="提前处理"
          size="small"
          disabled={place === 0}
          onClick={() => change('调整顺序', withMoved(id, place - 1))}
        />
        <IconButton
          icon={ArrowDown}
          label="延后处理"
          size="small"
          disabled={place === layer.adjustments.length - 1}
          onClick={() => change('调整顺序', withMoved(id, place + 1))}
        />
        <IconButton
          icon={Trash2}
          label="删除调整"
          size="small"
          onClick={() => change('删除调整', withoutAdjustment(id))}
        />
      </div>
    </>
  )
}
