/*
 * Runs a dialog in which the user picks files or a folder, or names a file to save. Folder
 * contents come over the transport: `enter` asks for a listing, and `show` puts it in place and
 * clears the selection. Accepting sends the folder, the names and the filter, and the verdict may
 * lead into a folder, show an error or ask before replacing a file. The selection, the name field
 * and the pending replacement depend on each other, so they change together through `select`,
 * `mark` and `say`.
 */
import type { PageTransport } from '#shared/bridge/transport.ts'
import type { FolderEntry, FolderListing, PathChoice, PathDialogView, PathVerdict } from './dialog-contract.ts'

export function showPathDialog(transport: PageTransport, view: PathDialogView): void {
  const element = (id: string) => document.getElementById(id)!
  const address = element('address') as HTMLInputElement
  const name = element('name') as HTMLInputElement
  const filter = element('filter') as HTMLSelectElement
  const newName = element('new-name') as HTMLInputElement
  const list = element('entries')
  let listing: FolderListing = { folder: view.folder, parent: view.folder, entries: [] }
  let selected: number[] = []
  let anchor = 0
  let cursor = 0
  // The path the user has been asked about. Each notice sets it anew, so picking another row or
  // typing another name withdraws the consent, and the next accept is an ordinary one.
  let replace: string | undefined

  function say(notice: string, fileToReplace?: string): void {
    replace = fileToReplace
    element('notice').textContent = notice
    element('accept').textContent = replace ? '替换' : view.buttonLabel
  }

  // Leaves the name field alone, which lets typing drop the selection without losing what was
  // typed.
  function mark(indexes: number[]): void {
    selected = indexes
    Array.from(list.children).forEach((row, index) => (row.ariaSelected = String(indexes.includes(index))))
    say('')
  }

  function select(indexes: number[]): void {
    mark(indexes)
    const names = selectedEntries().flatMap((entry) => (entry.isFolder && view.mode !== 'folder' ? [] : [entry.name]))
    // In save mode a selection without files keeps the typed name, so it survives a walk through
    // folders. The other modes clear the field.
    if (names.length > 0 || view.mode !== 'save') name.value = names.join('、')
  }

  function selectedEntries(): FolderEntry[] {
    return listing.entries.filter((_, index) => selected.includes(index))
  }

  function pick(index: number, { shiftKey, ctrlKey, metaKey }: MouseEvent | KeyboardEvent): void {
    // The product is zero at both ends and negative between them. With anchor 2 and index 5, row 3
    // gives 1 * -2 and is in, while row 6 gives 4 * 1 and is out.
    const isBetween = (other: number) => (other - anchor) * (other - index) <= 0
    cursor = index
    // Returns before the anchor moves, so a further Shift pick measures its range from the same
    // row.
    if (view.multiple && shiftKey) return select([...listing.entries.keys()].filter(isBetween))
    anchor = index
    if (!view.multiple || !(ctrlKey || metaKey)) return select([index])
    select(selected.includes(index) ? selected.filter((other) => other !== index) : [...selected, index])
  }

  function rowOf(entry: FolderEntry, index: number): HTMLElement {
    const row = Object.assign(document.createElement('li'), {
      role: 'option',
      className: entry.isFolder ? 'folder' : 'file',
    })
    for (const text of [entry.name, entry.size, entry.modified])
      row.appendChild(document.createElement('span')).textContent = text
    row.onclick = (event) => pick(index, event)
    row.ondblclick = () => (entry.isFolder ? enter(entry.path) : accept())
    return row
  }

  function show(next: FolderListing): void {
    listing = next
    anchor = 0
    address.value = next.folder
    list.replaceChildren(...next.entries.map(rowOf))
    list.scrollTop = 0
    for (const place of element('places').querySelectorAll('button'))
      place.ariaCurrent = String(place.value === next.folder)
    select([])
  }

  // When the request fails, the old listing and its selection data stay in use and only the notice
  // changes.
  function enter(path: string): void {
    transport.request('list', listing.folder, path, filter.selectedIndex).then(
      (found) => show(found as FolderListing),
      () => say('无法打开这个位置。'),
    )
  }

  function follow(verdict: PathVerdict): void {
    if (verdict.outcome === 'enter') enter(verdict.path)
    if (verdict.outcome === 'refused') say(verdict.error)
    if (verdict.outcome === 'confirm-replace') say('同名文件已经存在，要替换它吗？', verdict.path)
  }

  function accept(): void {
    // Selected rows win over the field, whose joined names are for display and are never split
    // again. Once the user types, the selection is empty and the whole trimmed text counts as one
    // name; a blank field gives an empty list.
    const names =
      selected.length > 0 ? selectedEntries().map((entry) => entry.name) : [name.value.trim()].filter(Boolean)
    const choice: PathChoice = { folder: listing.folder, names, filterIndex: filter.selectedIndex, replace }
    void transport.request('choose', choice).then((verdict) => follow(verdict as PathVerdict))
  }

  function makeFolder(): void {
    transport.request('make-folder', listing.folder, newName.value.trim()).then(
      (path) => {
        newName.hidden = true
        enter(path as string)
      },
      () => say('无法新建文件夹，请换一个名称。'),
    )
  }

  function onListKey(event: KeyboardEvent): void {
    const step = Number(event.key === 'ArrowDown') - Number(event.key === 'ArrowUp')
    // The first selected row in list order, which need not be the one under the cursor.
    const [current] = selectedEntries()
    if (event.key === 'Backspace') enter(listing.parent)
    if (event.key === 'Enter') return current?.isFolder ? enter(current.path) : accept()
    if (step === 0 || listing.entries.length === 0) return
    event.preventDefault()
    // With nothing selected, either arrow picks the first row. Otherwise the step stops at the
    // ends: among 10 rows, cursor 9 plus 1 stays 9. The event is passed on so that Shift with an
    // arrow extends the range.
    pick(selected.length === 0 ? 0 : Math.min(listing.entries.length - 1, Math.max(0, cursor + step)), event)
    list.children[cursor]?.scrollIntoView({ block: 'nearest' })
  }

  function onEnterKey(input: HTMLInputElement, work: () => void): void {
    // An Enter that ends an input method's composition belongs to the text, and a held key must
    // not submit repeatedly.
    input.addEventListener('keydown', (event) => event.key === 'Enter' && !event.isComposing && !event.repeat && work())
  }

  for (const { label, path } of view.places) {
    const place = Object.assign(document.createElement('button'), { textContent: label, value: path })
    element('places').appendChild(place).onclick = () => enter(path)
  }
  filter.append(...view.filterNames.map((label) => new Option(label)))
  filter.hidden = view.filterNames.length === 0
  // Entering the same folder again fetches it under the newly selected filter.
  filter.onchange = () => enter(listing.folder)
  element('name-label').textContent = view.mode === 'folder' ? '文件夹' : '文件名'
  element('new-folder').hidden = view.mode === 'files'
  element('new-folder').onclick = () => {
    Object.assign(newName, { hidden: !newName.hidden, value: '新建文件夹' }).select()
  }
  element('up').onclick = () => enter(listing.parent)
  element('accept').onclick = accept
  element('cancel').onclick = () => transport.send('cancel')
  list.onkeydown = onListKey
  // Only the user's typing fires this. Setting `value` in `select` does not, so the selection
  // isn't cleared by its own names.
  name.oninput = () => mark([])
  onEnterKey(address, () => enter(address.value.trim()))
  onEnterKey(name, accept)
  onEnterKey(newName, makeFolder)
  addEventListener('keydown', (event) => event.key === 'Escape' && !event.isComposing && transport.send('cancel'))

  name.value = view.fileName
  name.focus()
  // Selects the name without its last extension, ready to be typed over: for `report.pdf` the
  // first 6 characters.
  name.setSelectionRange(0, view.fileName.replace(/\.[^.]*$/, '').length)
  enter(view.folder)
}
