const INSTALLER_ASSET =
  /^tessary-corvelune-[\w.-]{1,64}-setup\.exe(?:\.partial(?:\.json)?|\.download|\.replace-[a-z\d-]+)?$/i

/** The version as it appears in file names. */
export function normalizeVersion(version: string): string {
  return (version || 'latest').replace(/[^\w.-]+/g, '-').slice(0, 48)
}

export const installerFileName = (version: string): string => `tessary-corvelune-${normalizeVersion(version)}-setup.exe`

/** An installer of any version, or what its download left beside it. */
export const isInstallerAsset = (name: string): boolean => INSTALLER_ASSET.test(name)
