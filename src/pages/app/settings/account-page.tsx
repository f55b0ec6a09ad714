/*
 * Shows who is signed in, the points left, the term of access and the latest consumption, and lets
 * the user sign out. User, wallet and access come from the settings store; the billing rows are
 * loaded by the page itself, after an account refresh. The rows are loaded again on request and
 * when the service becomes reachable.
 */
import { LogOut, ReceiptText, RefreshCw } from 'lucide-react'
import { useEffect } from 'react'
import type { BillingDetail } from '#shared/bridge/account.ts'
import { withoutReferenceExplanation } from '#shared/generation/requests/reference-explanation.ts'
import type { CloudAppAccess } from '#shared/models/cloud/cloud-settings.ts'
import { Button, IconButton } from '#pages/ui/button.tsx'
import { EmptyState, Notice } from '#pages/ui/notice.tsx'
import { Waiting } from '#pages/ui/progress.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import type { App } from '../app.ts'
import { describeBalance, formatPoints, nameOf } from '../state/account-texts.ts'
import { succeeded } from '../state/succeeded.ts'
import { useLoaded } from '../state/use-loaded.ts'
import { useWork } from '../state/use-work.ts'

/**
 * The keys are the service's words. One that is not listed here does not break the table: an
 * unknown status reads 待核对, an unknown kind 其他.
 */
const STATUSES: Record<string, string> = { pending: '进行中', succeeded: '已完成', failed: '失败', canceled: '已取消' }
const TASK_KINDS: Record<string, string> = { image: '图片', video: '视频', audio: '音频', assistant: '助手' }
/**
 * A role that is missing here simply drops out of the facts line.
 */
const ROLES: Record<string, string> = { member: '成员', admin: '管理员', developer: '开发者' }

/**
 * Local time of the machine, without the year.
 */
const describeTime = (time: string) =>
  new Date(time).toLocaleString('zh-CN', { month: 'numeric', day: 'numeric', hour: '2-digit', minute: '2-digit' })

/**
 * Access that is null or has no end date does not count as ended: `Date.parse` gives NaN for it,
 * and comparing NaN with the present is false.
 */
const hasEnded = (access: CloudAppAccess | null) => Date.parse(access?.expiresAt ?? '') < Date.now()

/**
 * Three answers: nothing without access, unlimited without an end date, otherwise the day with the
 * wording for past or future. The page uses the past one as a warning and the future one among the
 * facts.
 */
function describeAccess(access: CloudAppAccess | null): string {
  if (!access) return ''
  if (!access.expiresAt) return '不限使用期限'
  const day = new Date(access.expiresAt).toLocaleDateString('zh-CN')
  return hasEnded(access) ? `使用期限已于 ${day} 结束。` : `使用期限至 ${day}`
}

/**
 * Refreshes the account first, so the reload button covers more than the bills. The answer of
 * `refresh` is not looked at: the bills are requested even if it reports no success, but not if it
 * throws.
 */
async function readBilling({ account, bridge }: App): Promise<readonly BillingDetail[]> {
  await account.refresh()
  return succeeded(await bridge.getBillingDetails()).items
}

export function AccountPage() {
  const { settings, account } = useApp()
  const { user, wallet, role, appAccess } = useStore(settings).cloud
  const { value: rows, loading, error, reload } = useLoaded(readBilling, '账单读取失败，请检查网络后重试。')
  const { reachable } = account
  // Reloads only when the service turns reachable, not when it is lost. The effect hands back what
  // `subscribe` returns, which React calls as the clean-up.
  useEffect(() => reachable.subscribe(() => reachable.getSnapshot() && reload()), [reachable, reload])
  const signOut = useWork('没有退出登录，请重试。')
  const isAccessOver = hasEnded(appAccess)
  // Parts without a value are filtered out before joining, so no separator is left over: a member
  // without an end date reads "name · 成员 · 不限使用期限". Ended access is kept out, as it has a warning
  // of its own below.
  const facts = [user?.username ?? user?.email, ROLES[role ?? ''], !isAccessOver && describeAccess(appAccess)]
    .filter(Boolean)
    .join(' · ')
  return (
    <div className="settings-page">
      <div className="settings-summary">
        <div>
          <strong className="ui-ellipsis">{nameOf(user)}</strong>
          <span>{facts}</span>
        </div>
        <div className="settings-balance">
          <strong>{describeBalance(wallet) || '—'}</strong>
          <span>可用点数</span>
        </div>
        <IconButton icon={RefreshCw} label="刷新" busy={loading} onClick={reload} />
        <Button icon={LogOut} busy={signOut.busy} onClick={() => signOut.run(account.signOut)}>
          退出登录
        </Button>
      </div>
      {isAccessOver && <Notice tone="warning">{describeAccess(appAccess)}</Notice>}
      {signOut.error && <Notice tone="failure">{signOut.error}</Notice>}
      <h4>最近的消耗</h4>
      {error && <Notice tone="failure">{error}</Notice>}
      {!rows && loading && <Waiting>正在读取账单…</Waiting>}
      {rows?.length === 0 && (
        <EmptyState icon={ReceiptText} title="还没有消耗记录" hint="每一次生成用了多少点数，都会记在这里。" />
      )}
      {rows && rows.length > 0 && <BillingTable rows={rows} />}
    </div>
  )
}

/**
 * Expects at least one row; the page shows an empty state otherwise. The token count appears only
 * if the input count is known, and a missing output count adds nothing: 1200 and null give "1200
 * tokens". The excerpt passes through `withoutReferenceExplanation` in the tooltip as well as in
 * the cell, so both show the same text.
 */
function BillingTable({ rows }: { readonly rows: readonly BillingDetail[] }) {
  return (
    <table className="billing-table">
      <thead>
        <tr>
          <th style={{ width: 104 }}>时间</th>
          <th>模型与内容</th>
          <th style={{ width: 60 }}>类型</th>
          <th style={{ width: 64 }}>状态</th>
          <th style={{ width: 64 }}>点数</th>
        </tr>
      </thead>
      <tbody>
        {rows.map((row) => (
          <tr key={row.id}>
            <td>{describeTime(row.createdAt)}</td>
            <td>
              <span className="ui-ellipsis" title={row.model}>
                {row.model}
              </span>
              <small className="ui-ellipsis" title={withoutReferenceExplanation(row.promptExcerpt)}>
                {row.inputTokens !== null && `${row.inputTokens + (row.outputTokens ?? 0)} tokens · `}
                {withoutReferenceExplanation(row.promptExcerpt)}
              </small>
            </td>
            <td title={row.taskType}>{TASK_KINDS[row.capability] ?? '其他'}</td>
            <td data-status={row.status}>{STATUSES[row.status] ?? '待核对'}</td>
            <td>{formatPoints(row.costPoints)}</td>
          </tr>
        ))}
      </tbody>
    </table>
  )
}
