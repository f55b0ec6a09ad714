/*
 * Shows the model square with the stored settings and the loaded catalog, and writes back what is
 * chosen there. Each choice runs through `changeOfModelIntent` twice: at once on an optimistic
 * copy, then inside the settings update on whatever is stored by that time.
 */
import { startTransition, useEffect, useOptimistic } from 'react'
import { canUseLocalApi } from '#shared/models/cloud/cloud-settings.ts'
import { orNull } from '#shared/kit/records.ts'
import type { ModelIntent, SquareIntent } from '#shared/bridge/squares.ts'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import { changeOfModelIntent } from './model-changes.ts'
import { OwnEndpoints } from './own-endpoints.tsx'
import { SquareFrame } from './square-frame.tsx'
import { listSquareModelGroups } from './square-models.ts'

const PREFERENCES_UNREADABLE = '已保存的模型偏好无法读取，暂时不能更改；如果用过更新的版本，请换回那个版本。'

export function ModelsPage() {
  const { settings, modelCatalog } = useApp()
  // The next choice builds on the last one, so that one shows before it is on the disk.
  const [current, showAhead] = useOptimistic(useStore(settings), (stored, intent: ModelIntent) => ({
    ...stored,
    ...orNull(() => changeOfModelIntent(stored, intent)),
  }))
  const { status, catalog, error } = useStore(modelCatalog)
  const { preferences, nodeModelVisibilityPolicy } = current.model.pool
  // Version 0 on either record counts as unreadable, and its message then takes the place of a
  // catalog error.
  const isUnreadable = preferences?.version === 0 || nodeModelVisibilityPolicy?.version === 0

  useEffect(() => void modelCatalog.refresh(), [modelCatalog])

  function onIntent(intent: SquareIntent) {
    // An intent without a model id changes no settings and only loads the catalog again.
    if (!('modelId' in intent)) return void modelCatalog.refresh()
    // React keeps the optimistic settings while this transition is pending, so the update has to
    // be awaited inside it. Afterwards the stored settings show again, whether they changed or
    // not.
    startTransition(async () => {
      showAhead(intent)
      await settings.update((stored) => changeOfModelIntent(stored, intent))
    })
  }

  const content = {
    items: listSquareModelGroups(current, catalog),
    loading: status === 'loading',
    error: isUnreadable ? PREFERENCES_UNREADABLE : error,
  }
  return (
    <>
      <SquareFrame kind="model" title="模型广场" content={content} onIntent={onIntent} />
      {canUseLocalApi(current.cloud) && <OwnEndpoints />}
    </>
  )
}
