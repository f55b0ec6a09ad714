/*
 * Shows the memory of the person and, below it, that of the project whose canvas is shown, and
 * lets the user edit, delete or decide on entries. Each half loads its own data through
 * `useLoaded`, so one can fail while the other works. The lists are drawn from the loaded value
 * and not altered in place: a change sends a request, waits for it and then calls `reload`. A
 * request that fails skips the reload, and its rejection goes back to the dialog or candidate list
 * that started it.
 */
import { Check, Pencil, Trash2, X } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import {
  type MemoryCandidate,
  type PersonalMemoryList,
  PROJECT_SETTING_SET_TARGETS,
  type ProjectMemoryBundle,
  type ProjectSettingSetTarget,
} from '#shared/bridge/memory.ts'
import { asList, asRecord, isRecord, trimmedText } from '#shared/kit/values.ts'
import { Button, IconButton } from '#pages/ui/button.tsx'
import { Dialog } from '#pages/ui/dialog.tsx'
import { ListRow, Notice } from '#pages/ui/notice.tsx'
import { Waiting } from '#pages/ui/progress.tsx'
import { useApp } from '../app-context.ts'
import type { App } from '../app.ts'
import { changePromotion } from '../memory/promotions.ts'
import { StatementDialog } from '../memory/statement-dialog.tsx'
import { succeeded } from '../state/succeeded.ts'
import { useLoaded } from '../state/use-loaded.ts'
import { useWork } from '../state/use-work.ts'

/**
 * Gives the order on the page as well as the labels, since `Personal` walks these keys. The type
 * demands a label for each list.
 */
const PERSONAL_LISTS: Readonly<Record<PersonalMemoryList, string>> = {
  preferences: '偏好',
  aestheticPreferences: '审美偏好',
  collaborationHabits: '协作习惯',
  modelPreferences: '模型偏好',
}
const PROJECT_LISTS = { facts: '事实', preferences: '偏好', lockedAssets: '已确定的资产' } as const
const WORKFLOW_LISTS = { decisions: '画布决定', contextNotes: '画布备注' } as const
/**
 * Only labels the targets; their order comes from `PROJECT_SETTING_SET_TARGETS`, and
 * `settingSetItems` takes the dotted names apart.
 */
const SETTING_SET: Readonly<Record<ProjectSettingSetTarget, string>> = {
  'story.notes': '故事',
  'screenplay.breakdown': '剧本拆解',
  'characters.assets': '角色',
  'scenes.assets': '场景',
  'visualStyle.rules': '视觉风格',
  'productionPlan.nextActions': '制作计划',
  'assetRegistry.items': '资产清单',
  decisions: '项目决定',
}
/**
 * Also decides what is still open: a candidate whose status is not a key here gets the buttons to
 * accept or dismiss it.
 */
const STATUS: Readonly<Record<string, string>> = { accepted: '已保存', dismissed: '已忽略', deleted: '已删除' }
/**
 * Both the number shown at first and the step by which more are added.
 */
const SHOWN_CANDIDATES = 50

const readPersonal = ({ bridge }: App) => bridge.loadPersonalMemory()

/** Null for a canvas that has no project memory, and when none is open. */
async function readProject({ bridge, stage }: App) {
  // Takes the canvas that is shown at the moment of loading.
  const identity = stage.getSnapshot().shown?.identity
  if (identity?.storageKind !== 'project') return null
  const { rootPath, workflowId } = identity
  const bundle = await bridge.loadProjectMemory(rootPath, workflowId)
  // Only a failure carries `ok` here, so its mere presence tells it from a bundle. Throwing keeps
  // it apart from the null that means there is no project.
  if ('ok' in bundle) throw new Error(bundle.error)
  // The path and the id travel with the bundle, so that later changes go to the project that was
  // read, even if another canvas is shown by then.
  return { bundle, rootPath, workflowId }
}

export function MemoryPage() {
  return (
    <div className="settings-page">
      <Personal />
      <Project />
    </div>
  )
}

interface ItemProps {
  readonly text: string
  readonly source: string
  /**
   * Without it the entry has no edit button and can only be deleted.
   */
  readonly onEdit?: (text: string) => Promise<unknown>
  readonly onDelete: () => Promise<unknown>
}

function Item({ text, source, onEdit, onDelete }: ItemProps) {
  // One state for both dialogs, so they cannot be open together.
  const [open, setOpen] = useState<'edit' | 'delete' | null>(null)
  const close = () => setOpen(null)
  return (
    <ListRow title={text} description={source}>
      {onEdit && <IconButton icon={Pencil} size="small" label={`编辑：${text}`} onClick={() => setOpen('edit')} />}
      <IconButton icon={Trash2} size="small" label={`删除：${text}`} onClick={() => setOpen('delete')} />
      {open === 'edit' && onEdit && <StatementDialog title="编辑记忆" text={text} onSave={onEdit} onClose={close} />}
      {open === 'delete' && <DeleteDialog text={text} onDelete={onDelete} onClose={close} />}
    </ListRow>
  )
}

function DeleteDialog({
  text,
  onDelete,
  onClose,
}: Pick<ItemProps, 'text' | 'onDelete'> & { readonly onClose: () => void }) {
  const { busy, error, run } = useWork('记忆没有删除，请重试。')
  // The first focus is meant for Cancel, so that a stray Enter does not delete. The dialog closes
  // only after `onDelete` has resolved; if it rejects, the dialog stays and shows the error.
  const actions = (
    <>
      <Button data-autofocus disabled={busy} onClick={onClose}>
        取消
      </Button>
      <Button variant="danger" busy={busy} onClick={() => run(() => onDelete().then(onClose))}>
        删除
      </Button>
    </>
  )
  // `onClose` is withheld while the request runs, so that the dialog is still there if an error
  // has to be shown.
  return (
    <Dialog title="删除这条记忆？" description={text} onClose={busy ? undefined : onClose} actions={actions}>
      {error && <Notice tone="failure">{error}</Notice>}
    </Dialog>
  )
}

function Group({
  title,
  empty,
  children,
}: {
  readonly title: string
  readonly empty: string
  /**
   * Has to be an array, because its length decides whether the `empty` line is shown. The callers
   * pass the result of `map` or `flatMap`, which is an empty array when there is nothing to list.
   */
  readonly children: readonly ReactNode[]
}) {
  return (
    <>
      <h4>{title}</h4>
      <div className="settings-group">
        {children.length > 0 ? children : <ListRow title={<span className="settings-memory-empty">{empty}</span>} />}
      </div>
    </>
  )
}

interface LoadingProps {
  readonly loading: boolean
  readonly error?: string
  readonly reload: () => void
}

/**
 * Whatever is not loading is treated as a failure, so callers may use it only when they have no
 * value or an error.
 */
function Loading({ loading, error, reload }: LoadingProps) {
  if (loading) return <Waiting>正在读取记忆…</Waiting>
  const again = (
    <Button size="small" onClick={reload}>
      重试
    </Button>
  )
  return (
    <Notice tone="failure" actions={again}>
      {error}
    </Notice>
  )
}

function Personal() {
  const { bridge } = useApp()
  const { value, error, loading, reload } = useLoaded(readPersonal, '个人记忆暂时无法读取。')
  // An error wins over a value that is already there, so a failed reading shows the retry button
  // and not a list that may be out of date.
  if (!value || error) return <Loading loading={loading} error={error} reload={reload} />
  const { memory } = value
  // Takes a request that is already on its way. If `succeeded` throws, the reload is skipped and
  // the error reaches the caller.
  const change = async (request: Promise<{ readonly ok: boolean; readonly error?: string }>) => {
    succeeded(await request)
    reload()
  }
  const keys = Object.keys(PERSONAL_LISTS) as PersonalMemoryList[]
  const resolve = (candidateId: string, action: 'accept' | 'dismiss') =>
    change(bridge.resolvePersonalMemoryCandidate({ candidateId, action }))
  // The entries are plain texts without ids, so the text itself names the one to change: an edit
  // sends the old text in `sourceValues`. The list's key stands before it in the React key, as two
  // lists may hold the same text.
  return (
    <>
      <Group title="我的助手" empty="还没有个人记忆。">
        {keys.flatMap((key) =>
          memory[key].map((text) => (
            <Item
              key={`${key}:${text}`}
              text={text}
              source={PERSONAL_LISTS[key]}
              onEdit={(typed) => change(bridge.updatePersonalMemoryItem({ key, value: typed, sourceValues: [text] }))}
              onDelete={() => change(bridge.deletePersonalMemoryItem({ key, value: text }))}
            />
          )),
        )}
      </Group>
      <Candidates title="我的助手的候选记录" candidates={memory.candidates} onResolve={resolve} />
    </>
  )
}

function Project() {
  const { value, error, loading, reload } = useLoaded(readProject, '项目记忆暂时无法读取。')
  // Tests for undefined, unlike `Personal`, because null is a valid result here: it means there is
  // no project, and leads to the hint below.
  if (value === undefined || error) return <Loading loading={loading} error={error} reload={reload} />
  if (value) return <ProjectLists {...value} reload={reload} />
  return (
    <>
      <h4>项目记忆</h4>
      <Notice>打开项目中的画布后，可以在这里查看这个项目的记忆。我的画布不启用项目长期记忆。</Notice>
    </>
  )
}

function settingSetItems(
  settingSet: ProjectMemoryBundle['project']['projectSettingSet'],
  target: ProjectSettingSetTarget,
) {
  // "story.notes" gives the section "story" and its field "notes". "decisions" has no dot, so
  // `field` is undefined and the section itself is the list.
  const [section = '', field] = target.split('.')
  return asList(field ? asRecord(settingSet[section])[field] : settingSet[section])
}

interface ProjectListsProps {
  readonly bundle: ProjectMemoryBundle
  readonly rootPath: string
  readonly workflowId: string
  readonly reload: () => void
}

function ProjectLists({ bundle: { project, workflow, run }, rootPath, workflowId, reload }: ProjectListsProps) {
  const { bridge } = useApp()
  // Does not look into the answer, so a failure has to arrive as a rejection to stop the reload.
  // That is why the bridge calls passed to it add `.then(succeeded)`.
  const then = async (request: Promise<unknown>) => {
    await request
    reload()
  }
  const itemsOf = (scope: 'project' | 'workflow', key: string, source: string, list: readonly unknown[]) =>
    list.map(trimmedText).flatMap((text) => {
      // The text serves as the identifier for deleting. The workflow id goes along for both
      // scopes.
      const request = { scope, key, value: text, workflowId }
      const remove = () => then(bridge.deleteProjectMemoryItem(rootPath, request).then(succeeded))
      // Returning an empty array lets `flatMap` drop entries without text, so that they leave no
      // blank row and a group of nothing else shows its `empty` line.
      return text ? [<Item key={`${scope}:${key}:${text}`} text={text} source={source} onDelete={remove} />] : []
    })
  const projectKeys = Object.keys(PROJECT_LISTS) as (keyof typeof PROJECT_LISTS)[]
  const canvasMemory = asRecord(workflow)
  // Only the excerpts from conversations have a `memoryId`, by which they are edited and deleted.
  // The other groups come from `itemsOf`, which offers deletion alone.
  return (
    <>
      <Group title="项目记忆 · 对话摘录" empty="在助手的对话中，可以把一条内容保存到这里。">
        {project.promotionsV2.map(({ memoryId, content, updatedAt }) => (
          <Item
            key={memoryId}
            text={content}
            source={new Date(updatedAt).toLocaleString('zh-CN')}
            onEdit={(typed) => then(changePromotion(bridge, rootPath, { action: 'update', memoryId, content: typed }))}
            onDelete={() => then(changePromotion(bridge, rootPath, { action: 'delete', memoryId }))}
          />
        ))}
      </Group>
      <Group title="项目记忆 · 已确认" empty="还没有已确认的项目记忆。">
        {projectKeys.flatMap((key) => itemsOf('project', key, PROJECT_LISTS[key], project[key]))}
      </Group>
      <Group title="项目设定" empty="还没有项目设定。">
        {PROJECT_SETTING_SET_TARGETS.flatMap((target) =>
          itemsOf('project', target, SETTING_SET[target], settingSetItems(project.projectSettingSet, target)),
        )}
      </Group>
      <Group title="当前画布" empty="这张画布还没有记忆。">
        {Object.entries(WORKFLOW_LISTS).flatMap(([key, source]) =>
          itemsOf('workflow', key, source, asList(canvasMemory[key])),
        )}
      </Group>
      <Candidates
        title="项目的候选记录"
        candidates={asList(asRecord(run).candidates)}
        onResolve={(candidateId, action) =>
          then(bridge.resolveProjectMemoryCandidate(rootPath, { candidateId, action }).then(succeeded))
        }
      />
    </>
  )
}

interface CandidatesProps {
  readonly title: string
  /**
   * Left as unknown because the project's list is read from loose data; `isCandidate` sorts out
   * what can be used.
   */
  readonly candidates: readonly unknown[]
  readonly onResolve: (candidateId: string, action: 'accept' | 'dismiss') => Promise<unknown>
}

/**
 * Checks only the id, which the React key and both decisions need. The other fields are not
 * checked, so the content goes through `trimmedText` before it is shown.
 */
const isCandidate = (value: unknown): value is MemoryCandidate => isRecord(value) && typeof value.id === 'string'

/** What was proposed and what became of it. Only an open one can still be decided. */
function Candidates({ title, candidates, onResolve }: CandidatesProps) {
  // One for the whole list: while a decision is being sent, the buttons of the other candidates
  // are disabled too.
  const { busy, error, run } = useWork('候选记忆没有处理，请重试。')
  // Grows by the same step with each click: of 120 candidates it shows 50, then 100, then all, and
  // the button goes away once the limit of 150 exceeds the list.
  const [limit, setLimit] = useState(SHOWN_CANDIDATES)
  const listed = candidates.filter(isCandidate)
  // Leaves out the heading as well, so that without usable candidates nothing of this part is
  // seen.
  if (listed.length === 0) return null
  return (
    <>
      <h4>{title}</h4>
      {error && <Notice tone="failure">{error}</Notice>}
      <div className="settings-group">
        {listed.slice(0, limit).map(({ id, content, status }) => (
          <ListRow key={id} title={trimmedText(content)} description={STATUS[status] ?? '等待确认'}>
            {!(status in STATUS) && (
              <>
                <IconButton
                  icon={Check}
                  size="small"
                  label="保存到记忆"
                  disabled={busy}
                  onClick={() => run(() => onResolve(id, 'accept'))}
                />
                <IconButton
                  icon={X}
                  size="small"
                  label="忽略"
                  disabled={busy}
                  onClick={() => run(() => onResolve(id, 'dismiss'))}
                />
              </>
            )}
          </ListRow>
        ))}
        {limit < listed.length && (
          <Button variant="quiet" onClick={() => setLimit(limit + SHOWN_CANDIDATES)}>
            显示更多
          </Button>
        )}
      </div>
    </>
  )
}
