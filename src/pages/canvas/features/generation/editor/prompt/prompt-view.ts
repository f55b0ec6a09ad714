/*
 * Creates the ProseMirror view behind the prompt and joins it to React. Each transaction passes
 * through `dispatchTransaction`, which applies it and then tells `onUpdate` whether the user
 * changed the document. Mentions and the preset become empty spans, published in the `capsules`
 * store for React to fill. Documents from the caller come in through `show`, which marks its
 * transaction so that it neither counts as an edit nor enters the undo history.
 */
import { baseKeymap, splitBlock } from 'prosemirror-commands'
import { history, redo, undo } from 'prosemirror-history'
import { keymap } from 'prosemirror-keymap'
import { Slice, type Node } from 'prosemirror-model'
import { EditorState, Selection, type Transaction } from 'prosemirror-state'
import { EditorView, type NodeViewConstructor } from 'prosemirror-view'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { promptTextToDocument, type PromptReferences } from './prompt-document.ts'

/** A place in the text where React draws a mention or the preset. */
export interface CapsuleSlot {
  readonly key: number
  readonly element: HTMLElement
  readonly node: Node
}

export interface PromptViewNeeds {
  readonly mount: HTMLElement
  readonly doc: Node
  readonly getReferences: () => PromptReferences
  /** After every transaction; `isEdit` when the user changed the document. */
  readonly onUpdate: (view: EditorView, isEdit: boolean) => void
  /** True takes the key. */
  readonly onKeyDown: (event: KeyboardEvent) => boolean
  readonly onPasteFiles: (files: File[]) => void
}

export interface PromptView {
  readonly view: EditorView
  readonly capsules: ReadableStore<readonly CapsuleSlot[]>
  /** Brings in a document from outside. Only what differs is replaced, so the caret stays where it is. */
  readonly show: (doc: Node) => void
  readonly focusEnd: () => void
}

const FROM_OUTSIDE = 'fromOutside'

/**
 * With repeated characters the scans from both ends can run past each other. For "aa" becoming
 * "aaa" in the first paragraph, `start` is 3 and the ends are 1 and 2. The overlap of 2 moves them
 * to 3 and 4, so a single "a" is inserted at 3.
 */
function replaceDifference(transaction: Transaction, doc: Node): Transaction {
  const start = transaction.doc.content.findDiffStart(doc.content)
  const ends = transaction.doc.content.findDiffEnd(doc.content)
  if (start === null || !ends) return transaction
  const overlap = Math.max(0, start - Math.min(ends.a, ends.b))
  return transaction.replace(start, ends.a + overlap, doc.slice(start, ends.b + overlap))
}

export function createPromptView(needs: PromptViewNeeds): PromptView {
  const capsules = createStore<readonly CapsuleSlot[]>([])
  let capsuleCount = 0

  // Without an `update` method, ProseMirror builds a new node view when a capsule's attributes
  // change, so the node in a slot does not go stale.
  const capsuleView: NodeViewConstructor = (node) => {
    // Keys only count up and are not reused, so React cannot take a new capsule for a removed one.
    const slot = { key: (capsuleCount += 1), element: document.createElement('span'), node }
    capsules.set([...capsules.getSnapshot(), slot])
    return {
      dom: slot.element,
      // React writes into the span. ProseMirror would otherwise read those changes as edits of the
      // document and redraw the node.
      ignoreMutation: ({ type }) => type !== 'selection',
      destroy: () => capsules.set(capsules.getSnapshot().filter((other) => other !== slot)),
    }
  }

  /** Whatever was copied arrives as plain text, its tokens read against this node's references. */
  function paste({ clipboardData }: ClipboardEvent): boolean {
    // Text goes before files: a clipboard that holds both pastes only its text.
    const text = clipboardData?.getData('text/plain')
    if (text) {
      const { content } = promptTextToDocument(text, needs.getReferences())
      // The slice is open by one level at both ends, so the first and last pasted lines join the
      // text around the caret instead of standing as blocks of their own.
      view.dispatch(view.state.tr.replaceSelection(new Slice(content, 1, 1)).scrollIntoView())
    } else if (clipboardData?.files.length) needs.onPasteFiles([...clipboardData.files])
    // Also true when nothing was pasted, so ProseMirror's own paste, which would read HTML, does
    // not run.
    return true
  }

  const keys = { 'Mod-z': undo, 'Mod-y': redo, 'Shift-Mod-z': redo, 'Shift-Enter': splitBlock }
  const view: EditorView = new EditorView(
    { mount: needs.mount },
    {
      state: EditorState.create({ doc: needs.doc, plugins: [history(), keymap(keys), keymap(baseKeymap)] }),
      nodeViews: { promptMention: capsuleView, promptPreset: capsuleView },
      // While an input method is composing, Enter or an arrow belongs to its candidate list and
      // must not reach the menu.
      handleKeyDown: (_, event) => !event.isComposing && needs.onKeyDown(event),
      handlePaste: (_, event) => paste(event),
      // One newline between blocks, where ProseMirror's default would put a blank line.
      clipboardTextSerializer: ({ content }) => content.textBetween(0, content.size, '\n'),
      dispatchTransaction(transaction) {
        // The state is replaced first, so `onUpdate` reads the new document from the view.
        view.updateState(view.state.apply(transaction))
        needs.onUpdate(view, transaction.docChanged && !transaction.getMeta(FROM_OUTSIDE))
      },
    },
  )

  return Object.freeze<PromptView>({
    view,
    capsules,
    show(doc) {
      if (view.composing || doc.eq(view.state.doc)) return
      const transaction = replaceDifference(view.state.tr, doc)
      // Undo must step back through what the user did, not through texts the caller brought in.
      view.dispatch(transaction.setMeta(FROM_OUTSIDE, true).setMeta('addToHistory', false))
    },
    focusEnd() {
      view.dispatch(view.state.tr.setSelection(Selection.atEnd(view.state.doc)))
      view.focus()
    },
  })
}
