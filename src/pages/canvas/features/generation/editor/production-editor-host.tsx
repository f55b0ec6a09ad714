/*
 * Renders the one production editor of the workspace, chosen by the kind of its node. The node
 * comes from the editor that is open or, failing that, from the prepared one, and nothing is shown
 * without a kind or before the engine exists.
 */
import { useEffect } from 'react'
import { productionNodeKind } from '#shared/canvas/nodes/node-types.ts'
import { useStore } from '#pages/ui/use-store.ts'
import { useWorkspace } from '../../use-workspace.ts'
import { useScene, useSelected } from '#pages/canvas/core/workspace-context.ts'
import { AudioProductionEditor } from './audio/audio-editor.tsx'
import { ImageProductionEditor } from './image/image-editor.tsx'
import { VideoProductionEditor } from './video/video-editor.tsx'

const EDITORS = { image: ImageProductionEditor, video: VideoProductionEditor, audio: AudioProductionEditor }

export function ProductionEditorHost() {
  const { openEditors, productionEditors, rootRef, engine } = useWorkspace()
  const { prepared } = productionEditors
  const preparedId = useStore(prepared)
  // An id of '' counts as none, hence || and not ??.
  const nodeId = useSelected(openEditors, ({ production }) => production) || preparedId
  const kind = useScene(({ nodesById }) => productionNodeKind(nodesById.get(nodeId)))
  const isMounted = useStore(engine) !== null

  useEffect(() => {
    const root = rootRef.current
    // Listens in the capture phase, so the prepared editor learns of a press even when a handler
    // further down stops it.
    const onPress = ({ target }: PointerEvent) => prepared.onPointerDown(target)
    root?.addEventListener('pointerdown', onPress, true)
    return () => root?.removeEventListener('pointerdown', onPress, true)
  }, [rootRef, prepared])

  if (!kind || !isMounted) return null
  const Editor = EDITORS[kind]
  // The key remounts the editor for another node, so no local state is carried over from the last
  // one.
  return <Editor key={nodeId} nodeId={nodeId} />
}
