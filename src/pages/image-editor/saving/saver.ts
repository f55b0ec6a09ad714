import type { ExtensionInput } from '#shared/extensions/messages.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import type { Artboard, EditorDocument, Raster } from '../document/types.ts'
import type { EditorCore } from '../editor/create-editor.ts'
import { type EditorPort, newRequestId } from '../frame/port.ts'
import { sentenceOf } from '../frame/sentences.ts'
import { type PreparedDesign, prepareDesign } from './save-design.ts'

interface Submission {
  readonly requestId: string
  readonly prepared: PreparedDesign
  /** What it was drawn from. */
  readonly document: EditorDocument
  readonly artboards: readonly Artboard[]
}

export type SavingPhase =
  | { readonly kind: 'editing' | 'choosing' | 'preparing' | 'sending' }
  | { readonly kind: 'failed'; readonly sentence: string }

export interface SaverNeeds {
  readonly editor: EditorCore
  readonly port: EditorPort
  readonly base: Raster
  readonly input: Pick<ExtensionInput, 'hasSource' | 'resume'>
}

export interface Saver {
  readonly phase: ReadableStore<SavingPhase>
  /** Saves the design, or asks first which of its artboards. */
  readonly save: () => void
  readonly saveArtboards: (artboards: readonly Artboard[]) => Promise<void>
  /** Sends the very same bytes again, under the same request. */
  readonly sendAgain: () => Promise<void>
  /** Writes the pictures that could not be saved to files. */
  readonly exportPictures: () => Promise<void>
  /** Back to the design; where it may not be edited, the editor closes. */
  readonly leave: () => void
  readonly canEdit: boolean
  /** Finishes a save that was broken off: its artboards are drawn anew, and nothing is edited. */
  readonly resume: () => Promise<void>
}

const EDITING = { kind: 'editing' } as const

export function createSaver({ editor, port, base, input }: SaverNeeds): Saver {
  const phase = createStore<SavingPhase>(EDITING)
  let unsaved: Submission | null = null

  async function send(submission: Submission): Promise<void> {
    const { requestId, prepared, document } = submission
    const { outputs, design } = prepared
    phase.set({ kind: 'sending' })
    try {
      const isSingle = input.hasSource && !input.resume && document.artboards.length === 1
      if (isSingle) await port.submit(requestId, outputs[0]!.bytes, design)
      else await port.submitBatch(requestId, outputs, design)
      port.close()
    } catch (failure) {
      unsaved = submission
      phase.set({ kind: 'failed', sentence: errorMessage(failure, '图片未保存。') })
    }
  }

  async function saveArtboards(artboards: readonly Artboard[], requestId = newRequestId()): Promise<void> {
    const { document } = editor.state.getSnapshot()
    // The application may have kept it: another request for the same pictures would be refused.
    if (unsaved?.document === document && isSameList(unsaved.artboards, artboards)) return send(unsaved)
    unsaved = null
    phase.set({ kind: 'preparing' })
    let submission: Submission | null = null
    await editor.run('正在准备保存', async (signal) => {
      const prepared = await prepareDesign(document, artboards, { rendering: editor.rendering, base, signal })
      if (editor.state.getSnapshot().document !== document) throw new Error('画面在准备保存时有改动，请再保存一次。')
      submission = { requestId, prepared, document, artboards }
    })
    if (submission) await send(submission)
    else phase.set(EDITING)
  }

  return Object.freeze<Saver>({
    phase,
    save() {
      if (phase.getSnapshot().kind !== 'editing') return
      if (editor.running.getSnapshot()) return editor.say('还有处理在进行，请等它完成，或取消后再保存。')
      editor.strokes.settle()
      const { artboards } = editor.state.getSnapshot().document
      if (artboards.length > 1) phase.set({ kind: 'choosing' })
      else void saveArtboards(artboards)
    },
    saveArtboards: (artboards) => saveArtboards(artboards),
    async sendAgain() {
      if (phase.getSnapshot().kind === 'failed') await send(unsaved!)
    },
    async exportPictures() {
      for (const { name, bytes } of unsaved?.prepared.outputs ?? []) {
        try {
          // What is exported moves to the application; these bytes may still have to be sent.
          const receipt = await port.exportFile({ format: 'png', name, bytes: bytes.slice(0) })
          if (receipt.canceled) return
        } catch (failure) {
          editor.say(sentenceOf(failure), 'failure')
          return
        }
      }
    },
    leave: () => (input.resume ? port.close() : phase.set(EDITING)),
    canEdit: !input.resume,
    async resume() {
      const { requestId, artboards } = input.resume!
      const known = editor.state.getSnapshot().document.artboards
      const wanted = artboards.flatMap(({ artboardId, name }) => {
        const artboard = known.find(({ id }) => id === artboardId)
        return artboard ? [{ ...artboard, name }] : []
      })
      await saveArtboards(wanted, requestId)
    },
  })
}

const isSameList = (a: readonly Artboard[], b: readonly Artboard[]): boolean =>
  a.length === b.length && a.every((artboard, index) => artboard === b[index])
