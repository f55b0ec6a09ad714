/*
 * Shows the settings dialog: a navigation and the page that is open. Which page that is comes in
 * as `page`; a navigation button does not set it here but asks the app through `openSettings`. One
 * table supplies the navigation entries, the heading and the component, so the three stay in step.
 */
import {
  BookMarked,
  Bot,
  Boxes,
  HardDrive,
  Info,
  LifeBuoy,
  type LucideIcon,
  Puzzle,
  SlidersHorizontal,
  Sparkles,
  UserRound,
} from 'lucide-react'
import type { ComponentType } from 'react'
import { Dialog } from '#pages/ui/dialog.tsx'
import { wrapFocus } from '#pages/ui/focus.ts'
import { Waiting } from '#pages/ui/progress.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import type { SettingsPage } from '../app.ts'
import { AboutPage } from './about-page.tsx'
import { AccountPage } from './account-page.tsx'
import { AssistantPage } from './assistant-page.tsx'
import { DiagnosticsPage } from './diagnostics/diagnostics-page.tsx'
import { ExtensionsPage } from './extensions-page.tsx'
import { GeneralPage } from './general-page.tsx'
import { MemoryPage } from './memory-page.tsx'
import { ModelsPage } from './models-page.tsx'
import { SkillsPage } from './skills-page.tsx'
import { StoragePage } from './storage-page.tsx'
import './settings.css'

/**
 * The order here is the order of the navigation, and the first entry doubles as the fallback page.
 * Pages are rendered without props, so each has to fetch its own data.
 */
const PAGES: readonly {
  readonly id: SettingsPage
  readonly title: string
  readonly icon: LucideIcon
  readonly Page: ComponentType
}[] = [
  { id: 'general', title: '通用', icon: SlidersHorizontal, Page: GeneralPage },
  { id: 'assistant', title: '助手', icon: Bot, Page: AssistantPage },
  { id: 'memory', title: '记忆', icon: BookMarked, Page: MemoryPage },
  { id: 'account', title: '账号与账单', icon: UserRound, Page: AccountPage },
  { id: 'models', title: '模型', icon: Boxes, Page: ModelsPage },
  { id: 'skills', title: '创作广场', icon: Sparkles, Page: SkillsPage },
  { id: 'extensions', title: '扩展', icon: Puzzle, Page: ExtensionsPage },
  { id: 'storage', title: '存储', icon: HardDrive, Page: StoragePage },
  { id: 'diagnostics', title: '诊断与反馈', icon: LifeBuoy, Page: DiagnosticsPage },
  { id: 'about', title: '更新与关于', icon: Info, Page: AboutPage },
]

/** Each control saves at once, so closing the dialog loses nothing. */
export function SettingsDialog({ page }: { readonly page: SettingsPage }) {
  const { assistant, settings, openSettings, closeDialog } = useApp()
  // This only decides whether the navigation has a button for the assistant; a request for that
  // page is still followed.
  const hasAssistant = useStore(assistant.conversation).phase !== 'absent'
  // The note about saving follows the settings store as a whole and sits in the shared header, so
  // the pages need none of their own for it.
  const isSaving = useStore(settings.saving)
  // An id that matches no entry shows the first page; the table is never empty, so there is one.
  const { title, Page } = PAGES.find(({ id }) => id === page) ?? PAGES[0]!
  // Keying the section by page gives each page a new element, so no DOM state carries over from
  // the last one. `data-autofocus` falls back to undefined because React would write a false data
  // attribute out as text, leaving it present on every button.
  return (
    <Dialog title="设置" className="settings-dialog" width={920} onClose={closeDialog}>
      <nav aria-label="设置页面">
        {PAGES.filter(({ id }) => id !== 'assistant' || hasAssistant).map((each) => (
          <button
            key={each.id}
            type="button"
            aria-current={each.id === page ? 'page' : undefined}
            data-autofocus={each.id === page || undefined}
            onClick={() => openSettings(each.id)}
          >
            <each.icon aria-hidden />
            {each.title}
          </button>
        ))}
      </nav>
      <section key={page} aria-label={title}>
        <header>
          <h3>{title}</h3>
          {isSaving && <Waiting>正在保存…</Waiting>}
        </header>
        <Page />
      </section>
      {/* A square's keys never reach the dialog, so the Tab that leaves the frame is caught here. */}
      <i tabIndex={0} onFocus={wrapFocus} />
    </Dialog>
  )
}
