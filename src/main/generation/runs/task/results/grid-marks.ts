/*
 * Tags the pictures of one result as a grid and its numbered candidates, tied together by one
 * shared group id, and passes assets of other types through untouched.
 */
import type { GeneratedAsset } from '#shared/generation/requests/answers.ts'

const CANDIDATE_COUNT = 4

/** Four pictures are the candidates; any other number begins with the grid that shows them together. */
export function markMidjourneyGridAssets(assets: readonly GeneratedAsset[]): GeneratedAsset[] {
  const pictures = assets.filter(({ type }) => type === 'image')
  const semanticGroupId = `mj-grid-${Date.now()}`
  const firstNumber = pictures.length === CANDIDATE_COUNT ? 1 : 0
  return assets.map((asset) => {
    if (asset.type !== 'image') return asset
    // Five pictures give 0 for the grid and 1 to 4 for the candidates; four give 1 to 4 and no
    // grid.
    const candidateIndex = pictures.indexOf(asset) + firstNumber
    if (candidateIndex === 0)
      return { ...asset, semanticGroupId, semanticRole: 'mj-grid', title: asset.title || 'MJ 四宫格' }
    return {
      ...asset,
      candidateIndex,
      semanticGroupId,
      semanticRole: 'mj-candidate',
      title: asset.title || `MJ 单图 ${candidateIndex}`,
    }
  })
}
