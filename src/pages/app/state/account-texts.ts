/*
 * Turns a cloud user and wallet into the short texts for name and balance; both balance texts
 * share one wording and differ only in how the number is formatted.
 */
import type { CloudUser, CloudWallet } from '#shared/models/cloud/cloud-settings.ts'

export const formatPoints = (points: number): string => points.toLocaleString('zh-CN', { maximumFractionDigits: 6 })

/**
 * An empty name falls through just as null does, hence || and not ??.
 */
export const nameOf = (user: CloudUser | null): string => user?.displayName || user?.username || '我的账号'

export function describeBalance(wallet: CloudWallet | null, format = formatPoints): string {
  if (!wallet) return ''
  return wallet.unlimited ? '不限额度' : `${format(wallet.balance)} 点`
}

/** At a glance: to a hundredth, and never more than there is. */
export const describeBalanceShortly = (wallet: CloudWallet | null): string =>
  describeBalance(wallet, (points) => formatPoints(Math.floor(points * 100 + 1e-6) / 100))
