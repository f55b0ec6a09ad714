/*
 * Prepares the draft of an image node that performs a follow-up action on a picture already shown.
 * The readback must offer the action, the source node must still show the picture it describes,
 * and the named model must be among those supplied. Each check that fails throws a coded error
 * before a node is built. The new node takes its settings from the readback's snapshot and carries
 * the encoded action; it is returned to the caller and not written to a session here.
 */
import { placeDerivedNodes } from '#shared/canvas/derived/derived-commit.ts'
import { createDefaultImageNode } from '#shared/canvas/nodes/default-nodes.ts'
import { mediaFrameForRatio } from '#shared/canvas/nodes/size-policies.ts'
import type { CanvasDraft, DraftNodeOf } from '#shared/canvas/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import {
  encode,
  fromReadback,
  LABELS,
  type MjActionOrigin,
  type MjActionReadback,
} from '#shared/models/midjourney/action-draft.ts'
import type { ImageAction } from '#shared/models/midjourney/image-actions.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, asText } from '#shared/kit/values.ts'

export interface MjActionNodeRequest {
  readonly readback: MjActionReadback & { readonly modelItemId?: string | null }
  readonly action: ImageAction
  readonly source: DraftNodeOf<'image'>
  readonly sourceAssetId: string
  readonly models: readonly PageCatalogModel[]
  readonly nodeId: string
  readonly draft: CanvasDraft
}

const GAP_TO_SOURCE = 80
/**
 * Applied after the action label is appended, so an overlong source name costs the label first.
 * `slice` counts UTF-16 units.
 */
const LONGEST_NAME = 160
const ORIGIN_FIELDS = ['assetId', 'accountDigest', 'appId', 'taskId', 'sha256'] as const

/**
 * The `never` return type lets a call stand on the right of `??` and narrows the checked values
 * after an `if`.
 */
function fail(code: string): never {
  throw codedError(code)
}

function showsOrigin({ source, sourceAssetId }: MjActionNodeRequest, origin: MjActionOrigin): boolean {
  const asset = source.data.generatedAsset
  // The asset id, the content hash and the parent task must all still match; a picture swapped
  // since the readback fails here.
  if (asset?.id !== sourceAssetId || asset.contentSha256 !== origin.sha256 || asset.parentTaskId !== origin.taskId)
    return false
  // A missing origin is parsed as an empty object, so a value the readback does carry then finds
  // no equal.
  const stored = asRecord(orNull((): unknown => JSON.parse(asset.cloudMediaOriginJson || '{}')))
  return ORIGIN_FIELDS.every((field) => stored[field] === origin[field])
}

/** A new image node beside its source that, when run, performs a follow-up action on the shown result. */
export function buildMjActionNodeDraft(request: MjActionNodeRequest): DraftNodeOf<'image'> {
  const { readback, action, source, draft } = request
  const { ok, discovery, origin, sourceSnapshotDigest, modelItemId } = readback
  const snapshot = discovery?.sourceSnapshot
  if (!ok || discovery?.availability !== 'available' || !snapshot || !origin || !sourceSnapshotDigest || !modelItemId)
    fail('MJ_ACTION_UNAVAILABLE')
  // Being listed is not enough: the action must also allow the inherited prompt, because the node
  // below reuses the snapshot's prompt.
  const isOffered = discovery.actions.some(
    (offered) => offered.action === action && offered.promptModes.includes('inherit'),
  )
  if (!isOffered || !showsOrigin(request, origin)) fail('MJ_ACTION_SOURCE_CHANGED')
  const actionDraft = orNull(() => fromReadback(readback, action)) ?? fail('MJ_ACTION_UNAVAILABLE')
  // Both the catalog id and the runtime model must agree with the readback; `model` is compared
  // when `runtimeModelId` is absent.
  const model =
    request.models.find(
      ({ id, runtimeModelId, model }) => id === modelItemId && (runtimeModelId ?? model) === snapshot.modelId,
    ) ?? fail('MJ_ACTION_MODEL_UNAVAILABLE')

  const blank = createDefaultImageNode(request.nodeId, source.position, [model])
  // Removes `lineId` from the defaults, so the new node does not carry the one chosen for a blank
  // node.
  const { lineId: _, ...data } = blank.data
  // The offset uses the frame width for the source's aspect ratio: a source at x 100 with a frame
  // 300 wide puts this node at 480. The snapshot's `specId` fills both the spec and the
  // resolution, keeping the two equal.
  const node: DraftNodeOf<'image'> = {
    ...blank,
    position: {
      x: source.position.x + mediaFrameForRatio(source.data.aspectRatio).width + GAP_TO_SOURCE,
      y: source.position.y,
    },
    data: {
      ...data,
      modelId: model.id,
      specId: snapshot.specId,
      resolution: snapshot.specId,
      aspectRatio: asText(snapshot.parameters.aspectRatio),
      prompt: asText(asRecord(snapshot).prompt),
      mjActionJson: encode(actionDraft),
      displayName: `${source.data.displayName || 'MJ 图片'} · ${LABELS[action]}`
        .replaceAll(/\p{Cc}/gu, ' ')
        .slice(0, LONGEST_NAME),
    },
  }
  // Placement is worked out against the whole draft, and the caller receives the placed node, not
  // the one built above.
  return placeDerivedNodes(draft, source.id, [node], [])[0] ?? fail('MJ_ACTION_DRAFT_KIND')
}
