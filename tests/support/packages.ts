import { readFileSync } from 'node:fs'
import type { TestProject } from 'vitest/node'
import { type MadePackage, makePackages, type PackageKind } from '../../tools/package/packages.ts'
import { ensureInstallerTools } from '../../tools/setup/system.js'

declare module 'vitest' {
  export interface ProvidedContext {
    /** The rehearsal runs here and updates itself as on Windows. */
    readonly packages: Readonly<Record<PackageKind, MadePackage & { version: string }>>
  }
}

/** Once for a run that has journeys of packages. */
export default async function packageApplication(project: TestProject): Promise<void> {
  await ensureInstallerTools()
  const { version } = JSON.parse(readFileSync('package.json', 'utf8')) as { version: string }
  const orders = [
    { kind: 'linux', version },
    { kind: 'windows', version },
    { kind: 'rehearsal', version: '1.0.1' },
  ] as const
  const made = await makePackages(orders)
  const [linux, windows, rehearsal] = made.map((each, index) => ({ ...each, version: orders[index]!.version }))
  project.provide('packages', { linux: linux!, windows: windows!, rehearsal: rehearsal! })
}
