/*
 * Puts the resource panel together: filters, notices, the card grid and the details of the pointed
 * entry. useResourceEntries subscribes to everything the entries depend on and runs the effects
 * that keep them current; OpenPanel filters the result and finds the pointed entry in it. Pointing
 * lives in the shared resources.pointed store, so a card click here and a pointer set elsewhere
 * take the same path. The folder and retained notices read their own stores.
 */
import { FolderCog, Images, RefreshCw, SearchX } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { Button, IconButton } from '#pages/ui/button.tsx'
import { classNames } from '#pages/ui/class-names.ts'
import { EmptyState, Notice } from '#pages/ui/notice.tsx'
import { createStore } from '#shared/kit/store.ts'
import { useStore } from '#pages/ui/use-store.ts'
import { listen } from '#pages/ui/listeners.ts'
import { useWorkspace } from '../use-workspace.ts'
import { useScene } from '../../core/workspace-context.ts'
import { ResourceCards } from './resource-cards.tsx'
import { ResourceDetails, useResourceCommands } from './resource-details.tsx'
import { filterResourceEntries, NO_FILTER, type ResourceEntry } from './resource-entries.ts'
import { ResourceFilters } from './resource-filters.tsx'
import type { ProjectFiles } from './project-files.ts'
import { ResourceFoldersDialog } from './resource-folders-dialog.tsx'
import './resource-panel.css'

/**
 * Hooks cannot be skipped, so this constant store is subscribed to when the workspace has no
 * project files.
 */
const NO_FILES = createStore(null)

/**
 * The content is unmounted while the panel is closed, which ends its effects and drops the filter.
 */
export function ResourcePanel() {
  const isOpen = useStore(useWorkspace().host.resourcePanelOpen)
  return (
    <aside className={classNames('artifact-panel', !isOpen && 'collapsed')} aria-label="资源">
      {isOpen && <OpenPanel />}
    </aside>
  )
}

/** Keeps the panel in step with the canvas while it is open, and answers its entries. */
function useResourceEntries(): readonly ResourceEntry[] {
  // The values of the subscriptions below are mostly discarded: they are there to render again,
  // after which getEntries is asked for the current list. Removing one would leave the list stale
  // after that kind of change.
  const { resources, rootRef } = useWorkspace()
  const { reveal, followRetained } = resources
  const selectionRevision = useScene(({ selection }) => selection.selectionRevision)
  // One string stands for both values, so a change in either the revision or the node count gives
  // a new one: revision 7 with 12 nodes is "7:12".
  useScene(({ contentRevision, nodesById }) => `${contentRevision}:${nodesById.size}`)
  useStore(resources.retained)
  useStore(resources.marks)
  useStore(resources.files ?? NO_FILES)
  const entries = resources.getEntries()
  const canvasEntries = resources.getCanvasEntries()
  // The arrow hands on what followRetained returns, so React takes it as the cleanup; the click
  // listener and files.follow below work the same way.
  useEffect(() => followRetained(), [followRetained])
  useEffect(() => reveal.followSelection(), [reveal, selectionRevision])
  useEffect(() => listen(rootRef.current!, { click: reveal.onClick }), [reveal, rootRef])
  useEffect(() => resources.files?.follow(), [resources])
  // void keeps the promise from being taken for a cleanup function. Running this for each new list
  // is cheap, as read skips the ids it has asked for.
  useEffect(() => void resources.marks.read(canvasEntries), [resources, canvasEntries])
  return entries
}

function OpenPanel() {
  const { resources } = useWorkspace()
  const commands = useResourceCommands()
  const entries = useResourceEntries()
  const pointed = useStore(resources.pointed)
  const list = useRef<HTMLDivElement>(null)
  const [filter, setFilter] = useState(NO_FILTER)
  // The pointer as of the last render that handled it, compared below to notice a new one.
  const [followed, setFollowed] = useState(pointed)
  const matching = filterResourceEntries(entries, filter)
  // Looked up among the matching entries, so filtering out the pointed entry also hides its
  // details.
  const current = matching.find(({ id }) => id === pointed?.itemId)

  // State is adjusted during the render instead of in an effect, so the old filter is not painted
  // first. setFollowed must run whenever the two differ, or the render would repeat without end.
  if (followed !== pointed) {
    setFollowed(pointed)
    // An insistent pointer clears a filter that hides its entry; pointers set by card clicks are
    // not insistent and leave it alone.
    if (pointed?.insistent && !current) setFilter(NO_FILTER)
  }

  function closeDetails() {
    // The focus moves first: once the pointer is null, no card has aria-current and the button
    // that held the focus is gone. If the card is outside the rendered rows, the focus is not
    // moved.
    list.current?.querySelector<HTMLElement>('[aria-current]')?.focus()
    resources.pointed.set(null)
  }

  const point = ({ id }: ResourceEntry) => resources.pointed.set({ itemId: id })
  // What is on the canvas is located; every other standing is inserted, and insert itself reports
  // what cannot be placed.
  const activate = (entry: ResourceEntry) => (entry.standing === 'onCanvas' ? commands.locate : commands.insert)(entry)

  return (
    <>
      <header>
        <h2>资源</h2>
        {entries.length > 0 && (
          <span>{matching.length < entries.length ? `${matching.length} / ${entries.length}` : entries.length}</span>
        )}
        {resources.files && <FolderControls files={resources.files} />}
      </header>
      {entries.length > 0 && <ResourceFilters filter={filter} onChange={setFilter} />}
      <div ref={list} className="artifact-list" tabIndex={-1}>
        {resources.files && <FolderNotices files={resources.files} />}
        <RetainedNotices waitingCount={entries.filter(({ standing }) => standing === 'retained').length} />
        {entries.length === 0 && (
          <EmptyState icon={Images} title="还没有资源" hint="导入的素材、生成的结果、文本和表格都会出现在这里。" />
        )}
        {entries.length > 0 && matching.length === 0 && (
          <EmptyState icon={SearchX} title="没有符合条件的资源">
            <Button size="small" onClick={() => setFilter(NO_FILTER)}>
              清除筛选
            </Button>
          </EmptyState>
        )}
        <ResourceCards entries={matching} pointed={pointed} onPoint={point} onActivate={activate} />
      </div>
      {current && <ResourceDetails key={current.id} entry={current} onClose={closeDetails} />}
      {!current && !resources.files && <small>我的画布不启用项目资源能力。</small>}
    </>
  )
}

/**
 * Offers a rescan and the folder settings; the scan button shows as busy for as long as the store
 * says it is indexing.
 */
function FolderControls({ files }: { readonly files: ProjectFiles }) {
  const { isIndexing } = useStore(files)
  const [isChoosing, setChoosing] = useState(false)
  function choose(): void {
    // The library is loaded at the first need. The dialog opens without waiting and fills its
    // fields when the preferences arrive.
    if (!files.library.getSnapshot()) void files.loadLibrary()
    setChoosing(true)
  }
  return (
    <div>
      <IconButton
        icon={RefreshCw}
        size="small"
        label="重新扫描项目文件夹"
        busy={isIndexing}
        onClick={() => void files.refresh()}
      />
      <IconButton icon={FolderCog} size="small" label="项目文件夹设置" onClick={choose} />
      {isChoosing && <ResourceFoldersDialog files={files} onClose={() => setChoosing(false)} />}
    </div>
  )
}

function FolderNotices({ files }: { readonly files: ProjectFiles }) {
  // These conditions are independent, so several notices can stand together. The scanning notice
  // is limited to an empty list; during a rescan the files already listed stay in view without it.
  const { files: listed, isIndexing, found, truncated, error, watchError } = useStore(files)
  const again = (
    <Button size="small" onClick={() => void files.refresh()}>
      重试
    </Button>
  )
  return (
    <>
      {isIndexing && listed.length === 0 && <Notice waiting>正在扫描项目文件夹，已找到 {found} 个文件。</Notice>}
      {truncated && (
        <Notice tone="warning">项目文件较多，这里只列出了一部分。可以在项目文件夹设置中选择要扫描的文件夹。</Notice>
      )}
      {error && (
        <Notice tone="warning" actions={again}>
          {error}
        </Notice>
      )}
      {watchError && <Notice>{watchError}文件有变化时，请手动重新扫描。</Notice>}
    </>
  )
}

/**
 * The count comes from the caller, taken from the unfiltered entries, so a filter does not change
 * it; the other facts come from the retained store.
 */
function RetainedNotices({ waitingCount }: { readonly waitingCount: number }) {
  const { retained } = useWorkspace().resources
  // The remark on truncation is part of the waiting notice and so appears only when something is
  // waiting.
  const { failed, truncated, unavailableCount } = useStore(retained)
  const retry = (
    <Button size="small" onClick={() => void retained.refresh()}>
      重试
    </Button>
  )
  return (
    <>
      {waitingCount > 0 && (
        <Notice>
          有 {waitingCount} 份生成结果还没有放到画布上。{truncated && '结果较多，这里只列出了最近的一部分。'}
        </Notice>
      )}
      {unavailableCount > 0 && <Notice tone="warning">有 {unavailableCount} 份保留结果的文件已丢失或被改动。</Notice>}
      {failed && (
        <Notice tone="warning" actions={retry}>
          暂时无法读取保留的生成结果。
        </Notice>
      )}
    </>
  )
}
