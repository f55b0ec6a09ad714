/*
 * Keeps a ProseMirror view in step with a prompt that the parent knows only as plain text. `value`
 * is parsed into a document and shown, edits are turned back into text for `onChange`, and `shown`
 * remembers what the view holds, so a text that merely comes back from the parent is not parsed
 * again. The view is created once and calls back through effect events, which see the props and
 * state of the latest render. React draws mentions and the preset through portals into elements
 * the view owns. The mention menu is plain React state, renewed after each transaction from the
 * trigger found at the caret.
 */
import type { EditorView } from 'prosemirror-view'
import {
  useEffect,
  useEffectEvent,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  type Ref,
} from 'react'
import { createPortal } from 'react-dom'
import { useStore } from '#pages/ui/use-store.ts'
import { mentionLabelOf, type MentionGroup, type MentionItem } from '../../references/mention-items.ts'
import { ImagePresetToken, InlineReferenceToken } from './capsules.tsx'
import { MentionMenu, mentionOptionId } from './mention-menu.tsx'
import { filterMentionGroups, findMentionTrigger, mentionMenuStyle, type MentionTrigger } from './mention-trigger.ts'
import {
  hasPreset,
  mentionAttributesOf,
  mentionNodeOf,
  promptDocumentToText,
  promptSchema,
  promptTextToDocument,
  type PromptPreset,
  type PromptReferences,
} from './prompt-document.ts'
import { createPromptView, type PromptView } from './prompt-view.ts'
import './prompt-editor.css'

export interface PromptEditorHandle {
  readonly focus: () => void
}

export interface PromptEditorProps {
  readonly ref?: Ref<PromptEditorHandle>
  readonly label: string
  readonly placeholder: string
  readonly value: string
  /** Keep the same object for as long as it means the same: a new one has the whole text read again. */
  readonly references: PromptReferences
  readonly preset?: PromptPreset
  readonly readOnly?: boolean
  readonly onChange: (text: string) => void
  readonly onPresetRemoved?: () => void
  /** Ctrl+Enter. */
  readonly onSubmit: () => void
  readonly onPasteFiles: (files: File[]) => void
  /** Asked once each time the menu opens. */
  readonly readMentionGroups: () => readonly MentionGroup[]
  /** Gets the prompt with the mention in it; false leaves the text as it was. */
  readonly onMention: (item: MentionItem, prompt: string) => boolean
}

/**
 * `groups` and `style` stay as they were when the menu opened, while `trigger` follows the typing.
 * A dismissed menu is kept rather than set to null, so that further typing in the same trigger
 * does not open it again.
 */
interface OpenMenu {
  readonly trigger: MentionTrigger
  readonly groups: readonly MentionGroup[]
  readonly style: ReturnType<typeof mentionMenuStyle>
  readonly isDismissed?: boolean
  readonly activeId?: string
}

/**
 * Subscribes here and not in the editor, so a capsule that comes or goes redraws only this list.
 */
function Capsules({ capsules }: Pick<PromptView, 'capsules'>) {
  return useStore(capsules).map(({ key, element, node }) => {
    const isPreset = node.type === promptSchema.nodes.promptPreset
    const capsule = isPreset ? (
      <ImagePresetToken preset={node.attrs as PromptPreset} />
    ) : (
      <InlineReferenceToken mention={mentionAttributesOf(node)} />
    )
    return createPortal(capsule, element, key)
  })
}

export function PromptEditor({ ref, ...props }: PromptEditorProps) {
  const { label, placeholder, value, references, preset, readOnly = false } = props
  const mount = useRef<HTMLDivElement>(null)
  // A ref, because writing it must not cause a render and because the view, created only once,
  // reads the current references from it.
  const shown = useRef({ value, references, preset })
  const menuId = useId()
  const [editor, setEditor] = useState<PromptView | null>(null)
  const [menu, setMenu] = useState<OpenMenu | null>(null)

  const groups = menu ? filterMentionGroups(menu.groups, menu.trigger.query) : []
  const items = groups.flatMap((group) => group.items)
  // An empty query shows the menu even without items. A query that matches nothing hides it but
  // keeps the state, so deleting letters can bring the list back.
  const isMenuShown = menu !== null && !menu.isDismissed && (items.length > 0 || menu.trigger.query === '')
  // The chosen item may have been filtered out by the query. The first one then takes its place,
  // so Enter has a target while at least one item is listed.
  const active = isMenuShown ? (items.find(({ id }) => id === menu.activeId) ?? items[0]) : undefined
  const activate = (activeId: string) =>
    setMenu((open) => (open && open.activeId !== activeId ? { ...open, activeId } : open))

  // Builds the transaction without dispatching it, so that `onMention` can judge the finished text
  // first. A space follows the capsule, so typing goes on outside it.
  function insertMention(item: MentionItem) {
    if (!editor || !menu) return
    const { view } = editor
    const capsule = [mentionNodeOf(item, mentionLabelOf(item)), promptSchema.text(' ')]
    const transaction = view.state.tr.replaceWith(menu.trigger.from, menu.trigger.to, capsule)
    const text = promptDocumentToText(transaction.doc)
    // The node holds the text already, perhaps with the reference's note added: this is no edit to report.
    shown.current.value = text
    // The dispatch comes back through `onUpdate` as an edit, but its text already equals
    // `shown.current.value`, so `onChange` is not called.
    if (props.onMention(item, text)) return view.dispatch(transaction.scrollIntoView())
    // Refused, so the view still holds the old text. If `shown` kept the refused one, a later
    // `value` equal to it would be taken for already shown.
    shown.current.value = value
    setMenu({ ...menu, isDismissed: true })
  }

  const onUpdate = useEffectEvent((view: EditorView, isEdit: boolean) => {
    const trigger = findMentionTrigger(view.state)
    // A trigger that begins where it did keeps its groups, place and dismissal. A new one opens a
    // menu only on an edit, so moving the caret into older text opens nothing.
    if (trigger && trigger.from === menu?.trigger.from) setMenu({ ...menu, trigger })
    else if (trigger && isEdit)
      setMenu({ trigger, groups: props.readMentionGroups(), style: mentionMenuStyle(view, trigger) })
    else setMenu(null)
    if (!isEdit) return
    const text = promptDocumentToText(view.state.doc)
    // `shown` is written before the call, so when the parent hands the text back as `value`, the
    // layout effect finds no difference and leaves document and caret alone.
    if (text !== shown.current.value) props.onChange((shown.current.value = text))
    if (preset && !hasPreset(view.state.doc)) props.onPresetRemoved?.()
  })

  // True takes the key from ProseMirror. Submitting is tested first, so Ctrl+Enter submits even
  // while the menu is open. The arrows wrap around: with three items, down from the last gives (2
  // + 1) % 3 = 0, and up from the first gives `at(-1)`, the last.
  const onKeyDown = useEffectEvent((event: KeyboardEvent): boolean => {
    const { key } = event
    const submits = key === 'Enter' && (event.ctrlKey || event.metaKey)
    // A held key must not go on to confirm the fee that its first stroke brought up.
    if (submits && event.repeat) return true
    if (submits) props.onSubmit()
    else if (isMenuShown && key === 'Escape') setMenu({ ...menu, isDismissed: true })
    else if (active && (key === 'Enter' || key === 'Tab')) insertMention(active)
    else if (active && key === 'ArrowDown') activate(items[(items.indexOf(active) + 1) % items.length]!.id)
    else if (active && key === 'ArrowUp') activate(items.at(items.indexOf(active) - 1)!.id)
    else return false
    // Otherwise an Escape that only closes the menu would go on to handlers further out, such as
    // the shell's, which collapses or leaves the panel.
    event.stopPropagation()
    return true
  })
  const onPasteFiles = useEffectEvent(props.onPasteFiles)

  // Runs once per mount, since a second view would lose caret and undo history. Setting state in a
  // layout effect renders again before the paint, so the capsules appear together with the text.
  useLayoutEffect(() => {
    const first = shown.current
    const created = createPromptView({
      mount: mount.current!,
      doc: promptTextToDocument(first.value, first.references, first.preset),
      getReferences: () => shown.current.references,
      onUpdate: (view, isEdit) => onUpdate(view, isEdit),
      onKeyDown: (event) => onKeyDown(event),
      onPasteFiles: (files) => onPasteFiles(files),
    })
    setEditor(created)
    return () => created.view.destroy()
  }, [])

  // Takes in changes from the parent. The preset is compared by identity, like the references.
  // `shown` is renewed before `show`, whose dispatch runs `onUpdate` at once.
  useLayoutEffect(() => {
    const before = shown.current
    if (!editor || (before.value === value && before.references === references && before.preset === preset)) return
    shown.current = { value, references, preset }
    editor.show(promptTextToDocument(value, references, preset))
  }, [editor, value, references, preset])

  // Changes the living view, so switching to read-only and back keeps document, selection and
  // history.
  useEffect(() => editor?.view.setProps({ editable: () => !readOnly }), [editor, readOnly])
  useImperativeHandle(ref, () => ({ focus: () => editor?.focusEnd() }), [editor])

  return (
    <div className="prompt-editor" data-read-only={readOnly || undefined}>
      <div
        ref={mount}
        role="textbox"
        aria-label={label}
        aria-multiline
        aria-readonly={readOnly}
        aria-placeholder={placeholder}
        aria-controls={isMenuShown ? menuId : undefined}
        aria-activedescendant={active && mentionOptionId(menuId, active.id)}
        spellCheck={false}
        onBlur={() => setMenu(null)}
      />
      {value === '' && !preset && <p aria-hidden>{placeholder}</p>}
      {editor && <Capsules capsules={editor.capsules} />}
      {isMenuShown && (
        <MentionMenu
          menuId={menuId}
          groups={groups}
          style={menu.style}
          activeItemId={active?.id}
          onActiveItemChange={activate}
          onSelect={insertMention}
        />
      )}
    </div>
  )
}
