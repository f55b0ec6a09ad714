import type { CloudModelCatalog } from '../../../shared/cloud/model-catalog.ts'
import type { ModelPool } from '../../../shared/cloud/model-pool-types.ts'
import type { CloudModelSpec } from '../../../shared/cloud/model-specs.ts'
import { setPoolNodeModelVisibility } from '../../../shared/cloud/node-model-visibility.ts'
import { listPageCatalogModels, type PageCatalogModel } from '../../../shared/generation/catalog/page-catalog.ts'
import type { SquareIntent, SquareModel } from '../../../shared/squares.ts'
import { formatPoints } from '../state/account-texts.ts'
import { poolItemIdOf } from '../state/model-catalog.ts'

const KINDS = ['image', 'video', 'audio'] as const

function describePrice({ billingMode, salePoints, durationPoints, characterPoints }: CloudModelSpec): string {
  if (billingMode === 'duration' && durationPoints !== undefined) return `${formatPoints(durationPoints)} 点 / 秒`
  if (billingMode === 'character' && characterPoints !== undefined) return `${formatPoints(characterPoints)} 点 / 千字`
  return billingMode === 'token' ? '按用量计费' : `${formatPoints(salePoints)} 点 / 次`
}

function pricesOf({ routingMode, lineOptions, specs }: PageCatalogModel): SquareModel['prices'] {
  const priced = (offered: readonly CloudModelSpec[], prefix = '') =>
    offered.map((spec) => ({ label: `${prefix}${spec.label}`, price: describePrice(spec) }))
  return routingMode === 'user_select'
    ? lineOptions.flatMap((line) => priced(line.specs, `${line.name} · `))
    : priced(specs)
}

export function listSquareModels(pool: ModelPool, catalog: CloudModelCatalog | undefined): readonly SquareModel[] {
  const unavailable = new Set(
    catalog?.models
      .filter(({ generationRun }) => generationRun?.protocol === 'unavailable')
      .map(({ id }) => poolItemIdOf(id)),
  )
  return KINDS.flatMap((kind) =>
    listPageCatalogModels({ pool }, kind).map((model) => {
      const { id, title, note: description, badges, isDefault } = model
      const prices = pricesOf(model)
      return {
        id,
        kind,
        title,
        description,
        badges,
        prices,
        isDefault,
        available: prices.length > 0 && !unavailable.has(id),
        inNodeMenu: model.nodeVisible !== false,
      }
    }),
  )
}

export function poolAfter(intent: Extract<SquareIntent, { id: string }>, pool: ModelPool): ModelPool {
  const kind = KINDS.find((each) => pool.items.some(({ id, capability }) => id === intent.id && capability === each))
  if (!kind) return pool
  if (intent.action === 'make-default') return { ...pool, defaults: { ...pool.defaults, [kind]: intent.id } }
  return setPoolNodeModelVisibility(pool, kind, intent.id, intent.action === 'add-model')
}
