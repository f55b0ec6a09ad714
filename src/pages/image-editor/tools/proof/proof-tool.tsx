/*
 * Previews how the chosen artboard looks under a print profile, without touching the layers. The
 * panel puts the profile into a store that the overlay reads as well. After a short rest the
 * overlay has the artboard rendered, sends pixels and profile to the 'proof' job and lays the
 * resulting bitmap over the stage. A change of document, artboard, profile or switch ends the work
 * in progress and discards the bitmap.
 */
import { Printer } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { Pixels } from '#shared/extensions/editor/pixels/loop.ts'
import { codedError } from '#shared/kit/errors.ts'
import { createStore, type Store } from '#shared/kit/store.ts'
import { Button } from '../../../ui/button.tsx'
import { Switch } from '../../../ui/field.tsx'
import { useStore } from '../../../ui/use-store.ts'
import type { Artboard, EditorDocument } from '../../document/types.ts'
import { bitmapOf } from '../../drawing/bitmaps.ts'
import { CANCELED } from '../../frame/port.ts'
import type { Editor, EditorTool, ToolProps } from '../../editor/types.ts'
import { onStage } from '../../stage/css-matrix.ts'
import { ArtboardChoice } from '../artboard-choice.tsx'

interface Profile {
  readonly name: string
  readonly bytes: ArrayBuffer
}

interface Settings {
  readonly profile: Profile | null
  readonly isShown: boolean
}

/** Several changes in a row are proofed once. */
const REST_MS = 250

export function createProofTool(): EditorTool {
  // Held by the tool, so the profile remains chosen when the panel is unmounted.
  const settings = createStore<Settings>({ profile: null, isShown: true })
  return {
    id: 'proof',
    label: '印刷预览',
    icon: Printer,
    section: 'output',
    Panel: ({ editor }) => <ProofPanel editor={editor} settings={settings} />,
    Overlay: ({ editor }) => <Proof editor={editor} settings={settings} />,
  }
}

interface ProofProps extends ToolProps {
  readonly settings: Store<Settings>
}

function ProofPanel({ editor, settings }: ProofProps) {
  const { profile, isShown } = useStore(settings)

  async function choose(): Promise<void> {
    await editor.run('正在选择印刷配置', async () => {
      const file = await editor.host.selectFile('icc')
      // A new profile also switches the preview on, even if it was off before.
      if (!file.canceled) settings.set({ profile: { name: file.name, bytes: file.bytes }, isShown: true })
    })
  }

  return (
    <>
      <ArtboardChoice editor={editor} />
      <p className="editor-hint">
        {profile ? profile.name : '选择印刷厂提供的CMYK配置文件，查看印出来的颜色。图层保持不变。'}
      </p>
      <div className="editor-row">
        <Button size="small" onClick={() => void choose()}>
          {profile ? '换一个配置' : '选择配置文件'}
        </Button>
        {profile && (
          <Switch
            label="显示印刷效果"
            value={isShown}
            onChange={(next) => settings.set({ ...settings.getSnapshot(), isShown: next })}
            showLabel
          />
        )}
      </div>
    </>
  )
}

async function proofOf(
  editor: Editor,
  document: EditorDocument,
  artboard: Artboard,
  { bytes }: Profile,
  signal: AbortSignal,
): Promise<Pixels> {
  const { data } = await editor.rendering.picture(document, artboard, signal)
  // The job gets a copy of the profile. Should the buffers be handed over to it, the one in the
  // settings must stay usable for the next proof.
  const inputs = { pixels: data.buffer as ArrayBuffer, profile: bytes.slice(0) }
  return editor.compute('proof', artboard, { profileLength: bytes.byteLength }, inputs, signal)
}

/**
 * Keeps what the bitmap was made from, so that it can be told whether it still fits.
 */
interface Proofed {
  readonly bitmap: ImageBitmap
  readonly document: EditorDocument
  readonly artboard: Artboard
}

/** Lies over the artboard. A change of the picture takes it away until the new one is there. */
function Proof({ editor, settings }: ProofProps) {
  const { profile, isShown } = useStore(settings)
  const { document, artboardId } = useStore(editor.state)
  const [proofed, setProofed] = useState<Proofed | null>(null)
  // Relies on the state naming an artboard that exists in the document.
  const artboard = document.artboards.find(({ id }) => id === artboardId)!

  useEffect(() => {
    // Without a profile, or while switched off, there is nothing to prepare and nothing to clean
    // up.
    if (!profile || !isShown) return
    const own = new AbortController()
    const timer = setTimeout(() => {
      void editor.run('正在准备印刷预览', async (signal) => {
        // Ends the work for either reason: the run itself is canceled, or this effect has been
        // replaced by a newer one.
        const either = AbortSignal.any([signal, own.signal])
        const bitmap = await bitmapOf(await proofOf(editor, document, artboard, profile, either))
        // Work that finished just as it was aborted must not put an outdated picture back after
        // the cleanup has removed it.
        if (!either.aborted) setProofed({ bitmap, document, artboard })
      })
    }, REST_MS)
    return () => {
      // Stops a proof that is still waiting; the abort below stops one that has already started.
      clearTimeout(timer)
      own.abort(codedError(CANCELED))
      // A canvas takes its bitmap over for good.
      setProofed(null)
    }
  }, [editor, document, artboard, profile, isShown])

  // Cleanup runs after rendering, so the first render with a changed document still finds the old
  // proof in the state. Comparing by identity hides it in that very render.
  const isCurrent = proofed?.document === document && proofed.artboard === artboard
  return isShown && profile && isCurrent ? <ProofPicture editor={editor} {...proofed} /> : null
}

function ProofPicture({ editor, bitmap, artboard }: ToolProps & Proofed) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const view = useStore(editor.view)
  const { width, height } = artboard
  // Transferring empties the bitmap, so it must happen once per bitmap. Zooming renders again with
  // a new transform but does not run this effect.
  useEffect(() => canvas.current!.getContext('bitmaprenderer')!.transferFromImageBitmap(bitmap), [bitmap])
  // The artboard is laid flat at its own corner, one canvas pixel for one document pixel.
  const place = { left: artboard.x, top: artboard.y, projection: null }
  return (
    <canvas
      ref={canvas}
      className="editor-laid editor-proof"
      width={width}
      height={height}
      style={{ transform: onStage(view, place, 1) }}
    />
  )
}
