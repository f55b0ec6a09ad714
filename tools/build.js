/*
 * Installs what is missing, then builds, since the build needs the packages.
 */
import { ensureBuild } from './setup/build.js'
import { ensurePackages } from './setup/packages.js'

await ensurePackages()
await ensureBuild()
