/*
 * Shows the models under a heading for each kind, and lets the user add them to the canvas, take
 * them off or choose a default. The page keeps no copy of the models: cards are drawn from
 * `content`, and a press sends an action with the model's id through `tell`. Only the chosen scope
 * is the page's own, and it is held as a preference.
 */
import { Boxes } from 'lucide-react'
import { Fragment } from 'react'
import type { SquareModel } from '../../../shared/squares.ts'
import { SquareLayout, type SquareProps, startSquare, type Tell, usePreference } from '../square.tsx'
import { Button } from '../../ui/button.tsx'
import { Segmented, Switch } from '../../ui/field.tsx'
import { EmptyState } from '../../ui/notice.tsx'

/**
 * The order of the keys is the order of the sections. A model whose kind is not among them gets no
 * card.
 */
const KIND_TITLES = { image: '图片', video: '视频', audio: '音频' }
/**
 * The values are what the preference stores, so a renamed one no longer matches what users have
 * already chosen.
 */
const SCOPES = [
  { value: 'store', label: '全部模型' },
  { value: 'selected', label: '已添加到画布' },
]

function ModelSquare({ content, tell }: SquareProps<SquareModel>) {
  const [scope, setScope] = usePreference('model-store:scope', 'store', tell)
  // Only `store` shows everything. Any other stored value works like `selected` and leaves just
  // the models in the node menu.
  const models = content.items.filter(({ inNodeMenu }) => scope === 'store' || inNodeMenu)
  return (
    <SquareLayout
      content={content}
      tell={tell}
      controls={<Segmented label="范围" value={scope} options={SCOPES} onChange={setScope} />}
    >
      {models.length === 0 && (
        <EmptyState
          icon={Boxes}
          title="还没有模型"
          hint={
            scope === 'store' ? '刷新模型目录后，可用的模型会出现在这里。' : '在“全部模型”中打开想在节点里使用的模型。'
          }
        />
      )}
      {Object.entries(KIND_TITLES).map(([kind, title]) => {
        // A kind without models in this scope gives `false`, for which React draws nothing, so no
        // heading stands alone.
        const ofKind = models.filter((model) => model.kind === kind)
        return (
          ofKind.length > 0 && (
            <Fragment key={kind}>
              <h2>{title}</h2>
              <div className="square-cards">
                {ofKind.map((model) => (
                  <ModelCard key={model.id} model={model} tell={tell} />
                ))}
              </div>
            </Fragment>
          )
        )
      })}
    </SquareLayout>
  )
}

/**
 * A model that is not available shows one tag saying so in place of its badges. Its switch stays,
 * so it can still be taken off the canvas. The button for the default appears only on a model that
 * is available, in the node menu and not the default already; the default one carries a tag
 * instead.
 */
function ModelCard({ model, tell }: { readonly model: SquareModel; readonly tell: Tell }) {
  const { id, title, available, inNodeMenu, isDefault } = model
  return (
    <article className="square-card" aria-label={title}>
      <header>
        <h3 className="ui-ellipsis">{title}</h3>
        {(available ? model.badges : ['暂不可用']).map((badge) => (
          <span key={badge} className="square-tag">
            {badge}
          </span>
        ))}
      </header>
      <p>{model.description}</p>
      <dl>
        {model.prices.map(({ label, price }) => (
          <Fragment key={label}>
            <dt className="ui-ellipsis">{label}</dt>
            <dd>{price}</dd>
          </Fragment>
        ))}
      </dl>
      <footer>
        <Switch
          label="添加到画布"
          showLabel
          value={inNodeMenu}
          onChange={(add) => tell({ action: add ? 'add-model' : 'remove-model', id })}
        />
        {isDefault && (
          <span className="square-tag" data-main>
            默认
          </span>
        )}
        {!isDefault && inNodeMenu && available && (
          <Button variant="quiet" size="small" onClick={() => tell({ action: 'make-default', id })}>
            设为默认
          </Button>
        )}
      </footer>
    </article>
  )
}

void startSquare('model', ModelSquare)
