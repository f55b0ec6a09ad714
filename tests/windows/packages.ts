/** What the run on Windows is given, as paths of that system. */
export interface WindowsPackages {
  readonly installer: string
  /** A small program in the application's place, and the installers of its next two versions. */
  readonly standIn: string
  readonly updates: Readonly<Record<string, string>>
}

export const PACKAGES = JSON.parse(process.env['TESSARY_WINDOWS_PACKAGES'] ?? '{}') as WindowsPackages
