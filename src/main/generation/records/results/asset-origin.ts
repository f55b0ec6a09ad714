import type { GeneratedAsset } from '#shared/generation/requests/answers.ts'
import { assertAsset } from '../references/media-origin.ts'

/** An asset need not name its cloud origin, but one that it names must describe this very file. */
export function assertMediaOrigin(asset: GeneratedAsset): void {
  if (asset.cloudMediaOriginJson !== undefined) assertAsset(asset.cloudMediaOriginJson, asset)
}
