/*
 * Draws one model as a card: its tags, a price list for each line, a switch for the node menu and
 * a button that makes it the default. Both controls take their state from props and answer with an
 * intent that carries the model's id, so the card itself stores nothing.
 */
import { Check } from 'lucide-react'
import type { SquareLine, SquareModel } from '#shared/bridge/squares.ts'
import { Button } from '#pages/ui/button.tsx'
import { Switch } from '#pages/ui/field.tsx'
import type { Tell } from '../square.tsx'

interface ModelCardProps {
  readonly model: SquareModel
  /**
   * The page compares model ids alone, so this holds whichever line or spec the default names.
   */
  readonly isDefault: boolean
  readonly tell: Tell
}

/**
 * An unavailable model shows one tag saying so in place of its badges. It also loses the default
 * button, unless it is the default already, where the button stays to show that.
 */
export function ModelCard({ model, isDefault, tell }: ModelCardProps) {
  const { id: modelId, title, available, inNodeMenu } = model
  return (
    <article className="square-card model-card" aria-label={title} data-available={available}>
      <header>
        <h3>{title}</h3>
        {(available ? model.badges : ['暂不可用']).map((badge) => (
          <span key={badge} className="square-tag">
            {badge}
          </span>
        ))}
      </header>
      <p>{model.description}</p>
      {model.lines.map((line) => (
        <LinePrices key={line.id ?? ''} line={line} />
      ))}
      <footer>
        <Switch
          label="添加到画布"
          showLabel
          value={inNodeMenu}
          onChange={(add) => tell({ action: add ? 'add-model' : 'remove-model', modelId })}
        />
        {(available || isDefault) && (
          <Button
            variant="quiet"
            size="small"
            icon={isDefault ? Check : undefined}
            aria-pressed={isDefault}
            onClick={() => tell({ action: 'make-default', modelId })}
          >
            {isDefault ? '默认' : '设为默认'}
          </Button>
        )}
      </footer>
    </article>
  )
}

function LinePrices({ line: { name, specs } }: { readonly line: SquareLine }) {
  return (
    <div className="model-line">
      {name && <h4 className="ui-ellipsis">{name}</h4>}
      <dl>
        {specs.map(({ id, label, price }) => (
          <div key={id}>
            <dt className="ui-ellipsis" title={label}>
              {label}
            </dt>
            <dd>{price}</dd>
          </div>
        ))}
      </dl>
    </div>
  )
}
