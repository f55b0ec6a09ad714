/*
 * Rewrites a saved choice that names a former line so that it points to the model which took that
 * line's place. The stored model or its id gives a runtime id, which together with the line picks
 * STANDARD or VARIANT; the stored line and spec must agree with that pick, and the target must be
 * present in the catalogue. Unrelated models pass through with status none.
 */
import type { PageCatalogModel } from '../catalog/page-catalog.ts'
import { specWithId } from '../catalog/routed-model.ts'
import type { StoredModelChoice } from './options.ts'

// The two SD2.5 models were once lines of one model; nodes saved then still name those lines.

const STANDARD = { runtimeId: 'tessary-sd2.5', formerLineId: 'sd2.5-standard', specIds: ['720p'] }
/**
 * Either spec id is accepted from a stored choice, but both end up as SPEC_ID.
 */
const VARIANT = { runtimeId: 'tessary-sd2.5-muse', formerLineId: 'sd2.5-muse', specIds: ['720p', '720p-muse'] }
const SPEC_ID = '720p'

export type LegacyLineMigration<Selection> =
  | { readonly status: 'none' }
  | { readonly status: 'blocked'; readonly message: string }
  | { readonly status: 'ready'; readonly changed: boolean; readonly selection: Selection }

/**
 * Takes the part after the last colon. Without a colon lastIndexOf gives -1, so the slice starts
 * at 0 and returns the whole id.
 */
const runtimeIdOfItem = (itemId: string) => itemId.slice(itemId.lastIndexOf(':') + 1)
const runtimeIdOf = (model: PageCatalogModel) => model.runtimeModelId ?? runtimeIdOfItem(model.id)

export function migrateLegacyLineVideoSelection<Selection extends StoredModelChoice>(
  models: readonly PageCatalogModel[],
  selection: Selection,
): LegacyLineMigration<Selection> {
  const { modelId, lineId, specId } = selection
  const storedModel = models.find(({ id }) => id === modelId)
  // A model that has left the catalogue can still be recognised by its stored id.
  const runtimeId = storedModel ? runtimeIdOf(storedModel) : runtimeIdOfItem(modelId)
  if (runtimeId !== STANDARD.runtimeId && runtimeId !== VARIANT.runtimeId) return { status: 'none' }
  // The former line outranks the standard model: a STANDARD runtime id with VARIANT's line becomes
  // VARIANT.
  const wanted = runtimeId === VARIANT.runtimeId || lineId === VARIANT.formerLineId ? VARIANT : STANDARD
  // An empty line or spec conflicts with nothing, whereas VARIANT's model combined with STANDARD's
  // line is blocked.
  if ((lineId && lineId !== wanted.formerLineId) || (specId && !wanted.specIds.includes(specId))) {
    return { status: 'blocked', message: '原SD2.5型号或规格存在冲突，请重新选择模型。' }
  }
  const target = models.find((model) => runtimeIdOf(model) === wanted.runtimeId)
  // The optional chaining also sends a missing target down this branch.
  if (target?.routingMode !== 'auto' || !specWithId(target.specs, SPEC_ID)) {
    return { status: 'blocked', message: 'SD2.5模型目录尚未更新，请刷新模型目录后再生成。' }
  }
  return {
    status: 'ready',
    changed: target.id !== modelId || Boolean(lineId) || specId !== SPEC_ID,
    selection: { ...selection, modelId: target.id, lineId: undefined, specId: SPEC_ID },
  }
}
