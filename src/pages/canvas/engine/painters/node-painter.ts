/*
 * Paints one canvas node by taking its display state through a fixed series of steps. The node is
 * tried as a table and as a text; if it is neither, it is projected to a `Medium`, the shape that
 * materials and generations share. The steps for picture, sound and overlay are then called with
 * that medium or with null, and null makes the picture and sound steps let go of what an earlier
 * kind left behind. The display state also carries results between steps: the overlay reads what
 * the picture and sound steps have just left there.
 */
import { NODE_DEFINITION_IDS } from '#shared/canvas/constants.ts'
import { displayUrl } from '#shared/canvas/draft/media-paths.ts'
import { ONLY_ON_THE_WEB, type ProductionPhase } from '#shared/canvas/presentation/generation-presentations.ts'
import { projectMaterialMediaPresentation } from '#shared/canvas/presentation/media-presentations.ts'
import { projectNodePresentation, type NodePresentation } from '#shared/canvas/presentation/node-presentation.ts'
import type { TextPresentation } from '#shared/canvas/presentation/text-presentations.ts'
import type { RuntimeNode } from '#shared/canvas/scene/types.ts'
import type { ContentKind, MediaKind } from '#shared/canvas/types.ts'
import type { AudioCards } from './audio/audio-cards.ts'
import { paintCard, paintDecoration } from './cards/card-painting.ts'
import type { CardInput, NodeDisplayState } from './cards/node-display-state.ts'
import { createNodeTextBlock } from './cards/node-text-block.ts'
import { cardSize, type CardTone } from './look.ts'
import type { DisplayTextureManager } from './pictures/display-textures.ts'
import { addressAtSide, pictureSideFor, THUMBNAIL_SIDE } from './pictures/picture-sizes.ts'
import type { RunAnimator } from './run/run-animator.ts'
import type { SurfaceLayer } from './surfaces/surface-layer.ts'
import type { TablePresentation } from './surfaces/table-presentation.ts'

const UNREADABLE_PICTURE = '这张图片无法显示：文件可能已移动、删除或损坏，或者是不支持的格式，例如 TIFF。'
const UNKNOWN_NODE = { title: '节点', text: '当前版本无法显示此节点，它的内容会原样保留。' }

/** A material or a generation node, as far as its card is concerned. */
interface Medium {
  readonly kind: MediaKind
  readonly title: string
  readonly phase: ProductionPhase
  readonly sourceIdentity: string
  /** The picture, poster or sound; empty when there is none, or it has gone missing. */
  readonly sourceUrl: string
  readonly thumbnailUrl?: string
  readonly transcript?: string
  readonly generation: NodePresentation | null
}

export interface NodePainterNeeds {
  readonly workflowScopeKey: string
  readonly textures: DisplayTextureManager
  readonly audio: AudioCards
  readonly runs: RunAnimator
  readonly texts: SurfaceLayer<TextPresentation>
  readonly tables: SurfaceLayer<TablePresentation>
  /** Device pixels for one unit of the world. */
  readonly getPixelsPerUnit: () => number
}

function mediumOf(node: RuntimeNode, workflowScopeKey: string): Medium | null {
  const generation = projectNodePresentation(node, workflowScopeKey)
  if (generation) {
    const { kind, title, phase, resultSourceIdentity: sourceIdentity, resultUrl } = generation
    // A video shows its poster when it has one; without one the address of the video itself goes
    // on and is requested as a `video-poster`.
    const sourceUrl = (generation.kind === 'video' && generation.posterUrl) || resultUrl
    const transcript = generation.kind === 'audio' && !resultUrl ? generation.transcript : ''
    return { kind, title, phase, sourceIdentity, sourceUrl, transcript, generation }
  }
  const material = projectMaterialMediaPresentation(node, workflowScopeKey)
  if (!material) return null
  const { kind, title, missing, sourceIdentity } = material
  // A missing file gets an empty address, which makes `paintPicture` release the old texture
  // instead of asking for one that cannot load.
  const sourceUrl = missing ? '' : (kind === 'video' && material.posterUrl) || material.sourceUrl
  const thumbnailUrl = displayUrl(node.content.thumbnailPath)
  return { kind, title, phase: missing ? 'failed' : 'ready', sourceIdentity, sourceUrl, thumbnailUrl, generation: null }
}

/** A generated picture has its banner for this. */
function failureNoteOf({ kind, generation, sourceUrl }: Medium): string {
  if (kind !== 'image' || generation) return ''
  return /^https?:/i.test(sourceUrl) ? ONLY_ON_THE_WEB : UNREADABLE_PICTURE
}

/** The whole paint of one node. Every step sees every node, since a node may change its kind and must lose the old look. */
export function createNodePainter(needs: NodePainterNeeds) {
  const { textures, audio, runs, texts, tables } = needs

  function paintPicture(state: NodeDisplayState, { frame }: CardInput, medium: Medium | null): void {
    if (!medium?.sourceUrl || medium.kind === 'audio') {
      // Zero means that no side is chosen, so the next picture on this node measures its card
      // afresh.
      state.pictureSide = 0
      return textures.releaseDisplayState(state)
    }
    // Once chosen, the side stays through later paints until something sets it to 0, so a zoom
    // alone does not change the address here. A frame of 300 by 200 at 2 pixels per unit needs
    // 600, which gives the side 1024.
    const side = (state.pictureSide ||= pictureSideFor(frame, needs.getPixelsPerUnit()))
    const sourceUrl = addressAtSide((side <= THUMBNAIL_SIDE && medium.thumbnailUrl) || medium.sourceUrl, side)
    textures.requestTexture(state, {
      sourceUrl,
      sourceKey: sourceUrl,
      sourceIdentity: medium.sourceIdentity,
      kind: medium.kind === 'video' ? 'video-poster' : 'image-texture',
      production: medium.generation !== null,
    })
  }

  function paintSound(state: NodeDisplayState, { frame }: CardInput, medium: Medium | null): void {
    // A material sound keeps its audio card even when its file is missing; a generation gets one
    // only once there is a sound to play.
    const audible = medium?.kind === 'audio' && (medium.sourceUrl !== '' || !medium.generation)
    audio.paint(state, frame, audible ? medium : null)
  }

  function paintOverlay(state: NodeDisplayState, { frame }: CardInput, medium: Medium | null, note: string): void {
    // A load failure counts only for a medium that is otherwise ready. A running or failed
    // generation, or a missing material, keeps its own phase.
    const failed = state.textureLoadFailed && medium?.phase === 'ready'
    const content = medium?.transcript || note
    const text = content || (failed ? failureNoteOf(medium) : '')
    // The block is made when there are first words to show. From then on it is painted every time,
    // with an empty text too, so that it learns when its words are gone.
    if (text) state.textBlock ??= createNodeTextBlock(state.body)
    state.textBlock?.paint(text, frame, !medium || medium.phase === 'running')
    // A picture that is still on its way is no empty card.
    const isLoading = !!medium?.sourceUrl && !state.textureLoadFailed
    // The failure note is left out on purpose: it is in `text` but not in `content`, so a card
    // that shows only this note does not count as filled.
    const filled = Boolean(content || isLoading || state.sprite.getTexture() || state.audioPreviewSourceIdentity)
    const phase = failed ? 'failed' : medium?.phase
    paintDecoration(state, cardSize(frame), medium && phase ? { kind: medium.kind, phase, filled } : null)
  }

  /** Answers what the title line says. `underEditor`: the table editor stands in for the card. */
  return function paintNode(
    state: NodeDisplayState,
    input: CardInput,
    underEditor: boolean,
  ): { readonly kind: ContentKind | null; readonly title: string } {
    // Both layers are called before either answer is used, so each one hears of a node that has
    // stopped being its kind.
    const table = tables.paint(state.body, input)
    const text = texts.paint(state.body, input)
    const medium = table || text ? null : mediumOf(input.source, needs.workflowScopeKey)
    const tone: CardTone = input.selected ? 'selected' : medium?.phase === 'running' ? 'running' : 'neutral'
    // Visibility is set first because `paintCard` is told whether the body is hidden. Only a table
    // hides under the editor.
    state.body.visible = !(underEditor && table)
    paintCard(state, cardSize(input.frame), tone, !state.body.visible)
    // This must come before the overlay: a texture that is already loaded reaches the sprite
    // within this call, and a new source clears `textureLoadFailed`.
    paintPicture(state, input, medium)
    paintSound(state, input, medium)
    paintOverlay(state, input, medium, table || text || medium ? '' : UNKNOWN_NODE.text)
    runs.paint(state, input, medium?.generation ?? null)
    if (table) return { kind: 'table', title: table.title }
    if (text)
      return { kind: text.definitionId === NODE_DEFINITION_IDS.document ? 'document' : 'text', title: text.title }
    return medium ?? { kind: null, title: UNKNOWN_NODE.title }
  }
}
