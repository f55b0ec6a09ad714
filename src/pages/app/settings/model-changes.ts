import type { ModelPool } from '#shared/models/cloud/model-pool-types.ts'
import {
  isModelItemId,
  KINDS,
  setDefaultPreference,
  type GenerationKind,
} from '#shared/models/cloud/model-preferences.ts'
import { setPoolNodeModelVisibility } from '#shared/models/cloud/node-model-visibility.ts'
import { forgetManualNodeSelection, manualNodePreferenceScope } from '#shared/settings/manual-node-preferences.ts'
import type { ModelIntent, SquareModelChoice } from '#shared/bridge/squares.ts'
import { isOneOf, withoutAbsent } from '#shared/kit/values.ts'
import type { ModelSettings } from './square-models.ts'

/** A model that is named without a spec keeps the route that was chosen for it before. */
function poolWithDefault(pool: ModelPool, kind: GenerationKind, choice: SquareModelChoice): ModelPool {
  const { modelId, lineId, specId } = choice
  const route = specId ? withoutAbsent({ lineId, specId }) : (pool.routeSelections[modelId] ?? {})
  // The preferences take stricter ids than the pool does.
  const general = { modelItemId: modelId, ...(Object.values(route).every(isModelItemId) && route) }
  const shown = setPoolNodeModelVisibility(pool, kind, modelId, true)
  return {
    ...shown,
    defaults: { ...pool.defaults, [kind]: modelId },
    routeSelections: { ...pool.routeSelections, [modelId]: route },
    preferences: setDefaultPreference(shown.preferences, kind, general),
  }
}

/** What a choice in the model square changes in the settings. */
export function changeOfModelIntent(
  { model, cloud, manualNodePreferences }: ModelSettings,
  intent: ModelIntent,
): Partial<Pick<ModelSettings, 'model' | 'manualNodePreferences'>> {
  const kind = model.pool.items.find(({ id }) => id === intent.modelId)?.capability
  if (!isOneOf(kind, KINDS)) return {}
  if (intent.action !== 'make-default') {
    const pool = setPoolNodeModelVisibility(model.pool, kind, intent.modelId, intent.action === 'add-model')
    return { model: { ...model, pool } }
  }
  return {
    model: { ...model, pool: poolWithDefault(model.pool, kind, intent) },
    // The last choice made in a node would otherwise go on overruling the new default.
    manualNodePreferences: forgetManualNodeSelection(manualNodePreferences, manualNodePreferenceScope(cloud), kind),
  }
}
