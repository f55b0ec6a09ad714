import { lazy } from 'react'
import { useWorkspace } from '../use-workspace.ts'
import { ImageEditorLayer } from './image-editor-layer.tsx'

const Surface = lazy(() => import('./surface/extension-runtime-surface.tsx'))

/** Over the whole window while a picture is being edited. */
export function ImageEditor() {
  const { imageEditing } = useWorkspace()
  return <ImageEditorLayer host={imageEditing.editorHost} surface={Surface} />
}
