import { resolveDefaultCloudBaseUrl } from '#shared/models/cloud/base-address.ts'
import { UPDATE_DOWNLOAD_HOSTS } from '#shared/models/cloud/deployment.ts'

export interface Deployment {
  readonly defaultCloudBaseUrl: string
  readonly updateDownloadHosts: readonly string[]
  /** True only against the local service: clients that demand HTTPS then accept plain HTTP to 127.0.0.1. */
  readonly allowLoopback: boolean
}

/** The built-in deployment values with the environment laid over them. */
export function readDeployment(environment: NodeJS.ProcessEnv = process.env): Deployment {
  const hosts = (environment.TESSARY_UPDATE_HOSTS ?? '')
    .toLowerCase()
    .split(/[\s,]+/)
    .filter(Boolean)
  return Object.freeze({
    defaultCloudBaseUrl: resolveDefaultCloudBaseUrl(environment.TESSARY_CLOUD_BASE_URL),
    updateDownloadHosts: hosts.length > 0 ? hosts : UPDATE_DOWNLOAD_HOSTS,
    allowLoopback: environment.TESSARY_LOCAL_SERVICE === '1',
  })
}
