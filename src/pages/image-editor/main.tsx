/*
 * Starts the editor page: connects to its host, shows a waiting message, opens the design and then
 * replaces the message with the editor. Every view goes through the single React root, so each
 * `render` takes the place of the one before. A resumed save takes another path and shows only the
 * saving view.
 */
import { createRoot } from 'react-dom/client'
import type { ExtensionInput } from '#shared/extensions/messages.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { Button } from '../ui/button.tsx'
import { Notice } from '../ui/notice.tsx'
import { Waiting } from '../ui/progress.tsx'
import { copyPicture, pastePicture } from './clipboard.ts'
import { EditorPage } from './editor-page.tsx'
import { createEditor } from './editor/create-editor.ts'
import { connect, type EditorPort } from './frame/port.ts'
import { openDesign } from './saving/open-design.ts'
import { ResumedSave, SaveDialogs } from './saving/save-dialogs.tsx'
import { createSaver } from './saving/saver.ts'
import { createTools } from './tools.ts'
import '../ui/base.css'
import './editor.css'

const root = createRoot(document.querySelector('#root')!)

async function start(): Promise<void> {
  const { port, input } = await connect()
  root.render(
    <div className="editor-waiting">
      <Waiting>正在打开图片</Waiting>
    </div>,
  )
  try {
    // Awaited inside the `try`, so a rejection while opening ends in the notice below and does not
    // leave the waiting message standing.
    await open(port, input)
  } catch (failure) {
    root.render(
      <div className="editor-waiting">
        <Notice tone="failure" actions={<Button onClick={port.close}>关闭</Button>}>
          {errorMessage(failure, '图片无法打开。')}
        </Notice>
      </div>,
    )
  }
}

/**
 * The order matters: the scene must be read before the editor can be made, and the saver needs
 * both the editor and the opened `base`.
 */
async function open(port: EditorPort, input: ExtensionInput): Promise<void> {
  const { scene, base } = await openDesign(input)
  const editor = createEditor({ port, scene, fonts: input.fonts ?? [] })
  const saver = createSaver({ editor, port, base, input })
  // For the developer's console, and for what no panel does yet.
  if (import.meta.env.DEV) Object.assign(globalThis, { editor })
  // The editor is still created here, because the saver works from it, but its page is not
  // rendered. The save runs on while its view is shown.
  if (input.resume) {
    void saver.resume()
    root.render(<ResumedSave editor={editor} saver={saver} close={port.close} />)
    return
  }
  root.render(
    <>
      <EditorPage
        editor={editor}
        tools={createTools()}
        save={saver.save}
        copy={() => void copyPicture(editor)}
        paste={() => void pastePicture(editor)}
      />
      <SaveDialogs editor={editor} saver={saver} />
    </>,
  )
}

void start()
