/*
 * Shows the details of one resource and carries out the commands on it. useResourceCommands turns
 * workspace actions and desktop calls into functions that take an entry or a path and report
 * failure as a toast; the panel uses the same commands for a double click on a card.
 * ResourceDetails decides from the entry's standing, source node and path which buttons appear,
 * and factsOf and canInsertEntry derive its text and whether it can be placed.
 */
import { ExternalLink, FolderOpen, History, LocateFixed, Pencil, Plus, Star, Table2, X } from 'lucide-react'
import { useState } from 'react'
import { formatFileSize, isAbsolutePath } from '#shared/canvas/draft/media-paths.ts'
import { isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import { desktop } from '#pages/bridge/desktop.ts'
import { Button, IconButton } from '#pages/ui/button.tsx'
import { userSentence } from '#pages/ui/user-sentence.ts'
import { useWorkspace } from '../use-workspace.ts'
import { withoutCachedThumbnail } from './project-files.ts'
import { SOURCE_LABELS, TYPE_LABELS, type ResourceEntry } from './resource-entries.ts'
import { ResourceMarksDialog } from './resource-marks-dialog.tsx'

/**
 * One shared formatter, since building one is costly compared with using it.
 */
const TIME = new Intl.DateTimeFormat('zh-CN', { month: 'long', day: 'numeric', hour: '2-digit', minute: '2-digit' })

/** The commands on one entry; each tells the user when it could not be done. */
export function useResourceCommands() {
  const { resourceActions: actions, resources, host, draftFlush } = useWorkspace()
  const fail = (text: string) => host.toasts.show({ text, tone: 'failure' })

  // Wraps an action that answers whether it worked: false becomes a toast with the given sentence.
  // An entry without a source node passes an empty id, so the action has to cope with that.
  const onCanvas =
    (failure: string, act: (entry: ResourceEntry, nodeId: string) => boolean) => (entry: ResourceEntry) => {
      // The flush is called before the action, so keep this order when adding commands.
      draftFlush.flush()
      if (!act(entry, entry.sourceNodeId ?? '')) fail(failure)
    }
  // A rejected bridge call becomes null, so it ends in the same toast as an answer that is not ok,
  // with the sentence given here as the fallback.
  const onFile = (method: 'openPath' | 'showInFolder') => async (path: string) => {
    const answer = await desktop()
      [method](path)
      .catch(() => null)
    if (!answer?.ok) fail(userSentence(answer, '文件无法打开。'))
  }

  // The check is repeated here because a double click on a card reaches insert without passing the
  // button that canInsertEntry hides.
  const insertAsIs = onCanvas(
    '这份资源无法放到画布上。',
    (entry) => canInsertEntry(entry) && actions.insertArtifact(entry),
  )
  // A file of the project folder goes through withoutCachedThumbnail first; entries of other
  // standings are inserted unchanged.
  function insert(entry: ResourceEntry): void {
    insertAsIs(entry.standing === 'file' ? withoutCachedThumbnail(entry) : entry)
    if (entry.isExcerpt && entry.output)
      host.toasts.show({ text: '只放入了文件开头的文字。把文件拖到画布上，可以导入全文。' })
  }

  return {
    insert,
    // setFavorite answers the sentence to show, or something empty when the mark was saved.
    async mark(entry: ResourceEntry, favorite: boolean) {
      const failure = await resources.setFavorite(entry, favorite)
      if (failure) fail(failure)
    },
    // Callers offer this where a node exists: the details hide the button if it is missing, and
    // the cards use it for entries standing on the canvas.
    locate: (entry: ResourceEntry) => void actions.selectSourceNode(entry.sourceNodeId ?? ''),
    editTable: onCanvas('表格暂时无法打开。', (_, nodeId) => actions.openSourceTableEditor(nodeId)),
    restore: onCanvas('这个版本暂时无法恢复。', (entry, nodeId) =>
      actions.restoreNodeArtifact(entry.contentType, nodeId, entry),
    ),
    open: onFile('openPath'),
    showInFolder: onFile('showInFolder'),
  }
}

/** One line on what it is, one on how it was made. */
function factsOf(entry: ResourceEntry): string {
  // Facts that are missing, zero or empty are filtered out of each line, and the final trim
  // removes the line break when one of the two lines ends up empty.
  const { primaryAsset: asset, artifactRoundIndex: round, completedAt, resourceSource } = entry
  // An imported file's item knows only the size of its card.
  const hasPixels = resourceSource === 'generated' && entry.itemSource !== 'project' && asset?.width && asset.height
  // Durations are rounded to seconds but not below one: 400 ms gives 1 and 2600 ms gives 3. The
  // pixel size needs both width and height.
  const nature = [
    SOURCE_LABELS[resourceSource],
    TYPE_LABELS[entry.contentType],
    hasPixels && `${asset.width} × ${asset.height}`,
    asset?.durationMs && `${Math.max(1, Math.round(asset.durationMs / 1000))} 秒`,
    asset?.sizeBytes && formatFileSize(asset.sizeBytes),
  ]
  // A round or time of 0 counts as unknown and is left out.
  const making = [round && `第 ${round} 版`, entry.modelTitle, completedAt && TIME.format(completedAt)]
  return [nature, making]
    .map((facts) => facts.filter(Boolean).join(' · '))
    .join('\n')
    .trim()
}

/** Of a project file that is neither a medium nor text there is nothing that a canvas could show. */
export function canInsertEntry({ standing, contentType, primaryAsset, tableData, output }: ResourceEntry): boolean {
  // A text file needs some output to be inserted, and other kinds that are not media are refused
  // here even if they carry table data. Media files go on to the general test below.
  if (standing === 'file' && !isMediaKind(contentType)) return contentType === 'text' && output !== ''
  // Text made of nothing but white space does not count as content.
  return !!primaryAsset || !!tableData || output.trim() !== ''
}

/**
 * Expects the caller to give it a key per entry, as the panel does with the id; otherwise an open
 * edit dialog and its typed values would carry over to the next entry.
 */
export function ResourceDetails({ entry, onClose }: { readonly entry: ResourceEntry; readonly onClose: () => void }) {
  const { resourceActions, resources } = useWorkspace()
  const commands = useResourceCommands()
  const { standing, contentType, sourceNodeId = '', sourcePath = '' } = entry
  const [isEditing, setEditing] = useState(false)
  // An uncategorized entry gets no category item in the list, even if it has a label for it.
  const category = entry.resourceContentCategory === 'uncategorized' ? undefined : entry.resourceContentCategoryLabel
  // The prompt comes first; the summary is used only when there is neither a prompt nor a primary
  // asset.
  const words = entry.prompt || (entry.primaryAsset ? '' : entry.summary)
  const canInsert = canInsertEntry(entry)
  // Only an earlier version can be restored, and the workspace must also accept its type for that
  // node.
  const canRestore = standing === 'earlier' && resourceActions.canRestoreNodeArtifact(contentType, sourceNodeId)
  return (
    <section className="artifact-details" aria-label="资源详情">
      <header>
        <h3 className="ui-ellipsis" title={entry.title}>
          {entry.title}
        </h3>
        {resources.files && (
          <IconButton
            icon={Star}
            size="small"
            label={entry.favorite ? '取消收藏' : '收藏'}
            aria-pressed={entry.favorite === true}
            onClick={() => void commands.mark(entry, !entry.favorite)}
          />
        )}
        <IconButton icon={Pencil} size="small" label="编辑资源信息" onClick={() => setEditing(true)} />
        <IconButton icon={X} size="small" label="收起详情" onClick={onClose} />
      </header>
      <small>{factsOf(entry)}</small>
      {standing === 'retained' && <p>这份结果已经生成并保存在本机，但还没有放到画布上。</p>}
      {words && <p title={words}>{words}</p>}
      {entry.resourceNote && <p title={entry.resourceNote}>备注：{entry.resourceNote}</p>}
      <ul aria-label="分类和标签">
        {category && <li data-category>{category}</li>}
        {entry.resourceTags?.map((tag) => (
          <li key={tag}>{tag}</li>
        ))}
      </ul>
      <ResourceMarksDialog entry={entry} open={isEditing} onClose={() => setEditing(false)} />
      <footer>
        {canInsert && (
          <Button
            size="small"
            variant={standing === 'retained' ? 'primary' : 'secondary'}
            icon={Plus}
            onClick={() => commands.insert(entry)}
          >
            放到画布
          </Button>
        )}
        {canRestore && (
          <Button size="small" icon={History} onClick={() => commands.restore(entry)}>
            恢复此版本
          </Button>
        )}
        {resourceActions.canOpenSourceTableEditor(sourceNodeId) && (
          <Button size="small" icon={Table2} onClick={() => commands.editTable(entry)}>
            打开表格
          </Button>
        )}
        <span>
          {sourceNodeId && !entry.sourceNodeMissing && (
            <IconButton size="small" icon={LocateFixed} label="定位节点" onClick={() => commands.locate(entry)} />
          )}
          {isAbsolutePath(sourcePath) && (
            <>
              <IconButton
                size="small"
                icon={ExternalLink}
                label="打开文件"
                onClick={() => void commands.open(sourcePath)}
              />
              <IconButton
                size="small"
                icon={FolderOpen}
                label="在文件夹中显示"
                onClick={() => void commands.showInFolder(sourcePath)}
              />
            </>
          )}
        </span>
      </footer>
    </section>
  )
}
