/*
 * Builds the sidebar from the library store: the personal space first, then the projects, then the
 * update card and the account footer. For the personal space, recovery notices and a listing error
 * appear above the canvases rather than in place of them, and either one holds back the hint that
 * the list is empty. Lists, menus and folding are left to `CanvasList` and `ProjectSection`; this
 * level decides the order and which notices show.
 */
import { FolderPlus, Plus, Settings, TriangleAlert } from 'lucide-react'
import { Button, IconButton } from '#pages/ui/button.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import { RECOVERY_TEXTS } from '../dialogs/recovery-dialog.tsx'
import { PERSONAL_SPACE_NAME, personalEntry } from '../library/entries.ts'
import { describeBalance, describeBalanceShortly, nameOf } from '../state/account-texts.ts'
import { UpdateBar, UpdateCard } from '../updates/update-card.tsx'
import { CanvasList, ListProblem } from './canvas-list.tsx'
import { ProjectSection } from './project-section.tsx'
import './sidebar.css'

// The decoration script writes classes into the sidebar: its `className` stays constant.
export function Sidebar() {
  const { library, canvases, dialog, sidebarCollapsed, chooseProjectFolder } = useApp()
  const { personal, projects } = useStore(library)
  // `toSorted` copies, so the array in the store's snapshot is untouched. The sort is stable: with
  // A and C missing, [A, B, C, D] becomes [B, D, A, C], and each group keeps its order.
  const missingLast = projects.toSorted((a, b) => Number(a.status === 'missing') - Number(b.status === 'missing'))
  // A collapsed sidebar stays mounted but inert: it takes no focus or clicks, and state inside it,
  // such as the tab stop of a list, survives.
  return (
    <nav className="sidebar" aria-label="画布与项目" inert={useStore(sidebarCollapsed)}>
      <div className="sidebar-content">
        <section>
          <header>
            <h2>{PERSONAL_SPACE_NAME}</h2>
            <IconButton icon={Plus} label="在“我的画布”中新建" size="small" onClick={canvases.createPersonal} />
          </header>
          {personal.recoveries.map((notice) => (
            <button
              key={notice.recoveryId}
              type="button"
              className="sidebar-recovery"
              onClick={() => dialog.set({ kind: 'recovery', notice })}
            >
              <TriangleAlert aria-hidden />
              {RECOVERY_TEXTS[notice.kind].title}
            </button>
          ))}
          {personal.error && (
            <ListProblem error={personal.error} retry={library.refreshPersonal}>
              {personal.status === 'missing' && (
                <Button size="small" onClick={() => void canvases.locatePersonal()}>
                  选择文件夹
                </Button>
              )}
            </ListProblem>
          )}
          <CanvasList
            status={personal.status}
            entries={personal.canvases.map(personalEntry)}
            tellsEmpty={personal.recoveries.length === 0 && !personal.error}
          />
        </section>
        <section>
          <header>
            <h2>项目</h2>
            <IconButton icon={FolderPlus} label="添加项目文件夹" size="small" onClick={chooseProjectFolder} />
          </header>
          {projects.length === 0 && (
            <p className="sidebar-hint">把一个文件夹添加为项目，画布和生成结果都会保存在里面。</p>
          )}
          {missingLast.map((project) => (
            <ProjectSection key={project.folderPath} project={project} />
          ))}
        </section>
      </div>
      <UpdateCard />
      <SidebarFooter />
    </nav>
  )
}

function SidebarFooter() {
  const { account, settings, openSettings } = useApp()
  // While the account cannot be reached, the reconnecting text replaces the short balance; the
  // tooltip goes on describing the wallet held in the settings.
  const reachable = useStore(account.reachable)
  const { user, wallet } = useStore(settings).cloud
  const name = nameOf(user)
  // Spreading the name splits it by code points, so a first character such as an emoji stays whole
  // where `name[0]` would give half of it. For an empty name the `?.` leaves the badge blank.
  return (
    <footer className="sidebar-footer">
      <UpdateBar />
      <Button variant="quiet" className="sidebar-account" title="账号与账单" onClick={() => openSettings('account')}>
        <i aria-hidden>{[...name][0]?.toUpperCase()}</i>
        <strong className="ui-ellipsis">{name}</strong>
        <small title={describeBalance(wallet)}>{reachable ? describeBalanceShortly(wallet) : '正在重新连接…'}</small>
      </Button>
      <IconButton icon={Settings} label="设置" onClick={() => openSettings('general')} />
    </footer>
  )
}
