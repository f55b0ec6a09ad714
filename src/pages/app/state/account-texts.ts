import type { CloudUser, CloudWallet } from '#shared/models/cloud/cloud-settings.ts'

export const formatPoints = (points: number): string => points.toLocaleString('zh-CN', { maximumFractionDigits: 6 })

export const nameOf = (user: CloudUser | null): string => user?.displayName || user?.username || '我的账号'

export function describeBalance(wallet: CloudWallet | null): string {
  if (!wallet) return ''
  return wallet.unlimited ? '不限额度' : `${formatPoints(wallet.balance)} 点`
}
