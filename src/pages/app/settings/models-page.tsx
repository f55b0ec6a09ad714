import { useEffect } from 'react'
import { canUseLocalApi } from '../../../shared/cloud/cloud-settings.ts'
import type { SquareIntent } from '../../../shared/squares.ts'
import { useStore } from '../../ui/use-store.ts'
import { useApp } from '../app-context.ts'
import { OwnEndpoints } from './own-endpoints.tsx'
import { SquareFrame } from './square-frame.tsx'
import { listSquareModels, poolAfter } from './square-models.ts'

export function ModelsPage() {
  const { settings, modelCatalog } = useApp()
  const { model, cloud } = useStore(settings)
  const { status, catalog, error } = useStore(modelCatalog)

  useEffect(() => void modelCatalog.refresh(), [modelCatalog])

  function onIntent(intent: SquareIntent) {
    if ('id' in intent)
      void settings.update((current) => ({ model: { ...current.model, pool: poolAfter(intent, current.model.pool) } }))
    else void modelCatalog.refresh()
  }

  return (
    <>
      <SquareFrame
        kind="model"
        title="模型广场"
        content={{ items: listSquareModels(model.pool, catalog), loading: status === 'loading', error }}
        onIntent={onIntent}
      />
      {canUseLocalApi(cloud) && <OwnEndpoints />}
    </>
  )
}
