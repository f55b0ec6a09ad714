import type { HostSystem } from '#desktop/host.ts'

interface Written {
  readonly archivePath: string
}

export type Revealed<Receipt extends Written> = Omit<Receipt, 'archivePath'> & {
  readonly ok: true
  readonly revealFailed: boolean
}

/** Shows an archive in the file manager, for the user to hand on. Its path never reaches the page. */
export async function answerRevealed<Receipt extends Written>(
  system: Pick<HostSystem, 'showInFolder'>,
  { archivePath, ...receipt }: Receipt,
): Promise<Revealed<Receipt>> {
  const revealFailed = await system.showInFolder(archivePath).then(
    () => false,
    () => true,
  )
  return { ok: true, ...receipt, revealFailed }
}
