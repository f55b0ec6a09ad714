/*
 * Offers the ways into a canvas: create one, add a folder as a project, import, or reopen a recent
 * one. The recent list is derived from the library store on each render, and whether it is empty
 * decides both the lead text and whether its section appears. The page keeps no state of its own;
 * clicks go to the app's actions or open a dialog.
 */
import { Download, Folder, FolderPlus, Plus, UserRound } from 'lucide-react'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import { describeTime, recentEntries } from '../library/entries.ts'
import './welcome.css'

const RECENT_SHOWN = 8

/** After signing in or leaving a canvas, the element that had the focus is gone. */
function takeLostFocus(element: HTMLElement | null): void {
  // The body being active means that nothing holds the focus; an element that has it, say in a
  // dialog, keeps it. React calls the ref with null on unmount, hence the `?.`. The target can
  // take focus from script through its `tabIndex` of -1, which keeps it out of the Tab order.
  if (document.activeElement === document.body) element?.focus({ preventScroll: true })
}

// A click in the actions or the recent list first maximizes the window: only ways into a canvas belong there.
export function Welcome() {
  // `canvases.createPersonal` and `chooseProjectFolder` are passed bare as click handlers, so they
  // must work without their object as `this` and they receive the click event as an argument.
  const { library, canvases, dialog, chooseProjectFolder } = useApp()
  // Subscribes to the library, so canvases that arrive or change while the page is open show up
  // here.
  const recent = recentEntries(useStore(library), RECENT_SHOWN)
  return (
    <main ref={takeLostFocus} className="welcome-shell" aria-label="首页" tabIndex={-1}>
      <div className="welcome-content">
        <div className="welcome-brand">
          <h1>TESSARY</h1>
        </div>
        <p className="welcome-lead">
          {recent.length > 0
            ? '欢迎回来，今天想创作什么？'
            : '新建一张画布，或把一个文件夹添加为项目，就可以开始创作。'}
        </p>
        <div className="welcome-actions">
          <button type="button" data-main onClick={canvases.createPersonal}>
            <i>
              <Plus aria-hidden />
            </i>
            <strong>新建画布</strong>
            <span>随手开始，保存在“我的画布”</span>
          </button>
          <button type="button" onClick={chooseProjectFolder}>
            <i>
              <FolderPlus aria-hidden />
            </i>
            <strong>添加项目</strong>
            <span>画布与生成结果都放在你的文件夹里</span>
          </button>
          <button type="button" onClick={() => dialog.set({ kind: 'import' })}>
            <i>
              <Download aria-hidden />
            </i>
            <strong>导入</strong>
            <span>打开别人导出的画布或项目</span>
          </button>
        </div>
        {recent.length > 0 && (
          <section className="welcome-recent">
            <h2>最近的画布</h2>
            <div className="welcome-recent-list">
              {recent.map((entry) => (
                <button
                  key={entry.scopeKey}
                  type="button"
                  title={entry.title}
                  onClick={() => void canvases.open(entry)}
                >
                  <strong className="ui-ellipsis">{entry.title}</strong>
                  <small>{describeTime(entry.updatedAt)}</small>
                  <span>
                    {entry.kind === 'personal' ? <UserRound aria-hidden /> : <Folder aria-hidden />}
                    <span className="ui-ellipsis">{entry.placeName}</span>
                  </span>
                </button>
              ))}
            </div>
          </section>
        )}
      </div>
    </main>
  )
}
