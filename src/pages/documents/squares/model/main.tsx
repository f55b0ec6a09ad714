/*
 * Builds the page on which models are browsed and defaults are set, and starts it when the module
 * loads. `startSquare` renders `ModelSquare` with each content message, and `tell` carries the
 * user's choices back to the parent window. The stored scope narrows only the cards; the default
 * rows get the groups unfiltered, so a model outside the node menu can still be picked there.
 */
import { Boxes } from 'lucide-react'
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import type { SquareModelGroup } from '#shared/bridge/squares.ts'
import { Segmented } from '#pages/ui/field.tsx'
import { EmptyState } from '#pages/ui/notice.tsx'
import { SquareLayout, type SquareProps, SquareSection, startSquare, usePreference } from '../square.tsx'
import { DefaultRow } from './default-row.tsx'
import { ModelCard } from './model-card.tsx'
import './model.css'

const SCOPES = [
  { value: 'store', label: '全部模型' },
  { value: 'selected', label: '已添加到画布' },
]

function ModelSquare({ content, tell }: SquareProps<SquareModelGroup>) {
  const [scope, setScope] = usePreference('model-store:scope', 'store', tell)
  const groups = content.items
  // Filters copies of the groups, since the default rows still need the full ones. A group left
  // without models is dropped, which avoids a heading with nothing under it.
  const listed = groups
    .map((group) => ({ ...group, models: group.models.filter(({ inNodeMenu }) => scope === 'store' || inNodeMenu) }))
    .filter(({ models }) => models.length > 0)
  const emptyHint =
    groups.length === 0 ? '刷新模型目录后，可用的模型会出现在这里。' : '在“全部模型”中打开想在节点里使用的模型。'
  return (
    <SquareLayout
      content={content}
      tell={tell}
      controls={<Segmented label="范围" value={scope} options={SCOPES} onChange={setScope} />}
    >
      {groups.length > 0 && (
        <SquareSection title="新节点的默认模型">
          <div className="model-defaults">
            {groups.map((group) => (
              <DefaultRow key={group.kind} group={group} tell={tell} />
            ))}
          </div>
        </SquareSection>
      )}
      {listed.length === 0 && <EmptyState icon={Boxes} title="还没有模型" hint={emptyHint} />}
      {listed.map(({ kind, models, defaultChoice }) => (
        <SquareSection key={kind} title={`${CONTENT_KIND_LABELS[kind]}模型`}>
          <div className="square-cards">
            {models.map((model) => (
              <ModelCard key={model.id} model={model} isDefault={model.id === defaultChoice?.modelId} tell={tell} />
            ))}
          </div>
        </SquareSection>
      ))}
    </SquareLayout>
  )
}

void startSquare('model', ModelSquare)
