import type { Editor } from '../editor/types.ts'

/** A tool begins with a size that suits the picture: 40 pixels are much on a small one and lost on a large one. */
export function createFirstSize(share: number, set: (size: number) => void): (editor: Editor) => void {
  let isSet = false
  return (editor) => {
    if (isSet) return
    isSet = true
    const { document, artboardId } = editor.state.getSnapshot()
    const { width, height } = document.artboards.find(({ id }) => id === artboardId)!
    set(Math.max(8, Math.round(Math.max(width, height) * share)))
  }
}
