// Where a deployment's services live. The main process lays the environment over these (src/main/account/cloud/deployment.ts).

/** The cloud service's default base address: an HTTPS origin without a path. */
export const CANONICAL_CLOUD_BASE_URL = 'https://api.nimbrel.example'

/** Former addresses of the cloud service; a stored one is read as the canonical address. */
export const LEGACY_REMOTE_CLOUD_BASE_URLS: readonly string[] = Object.freeze([
  'http://192.0.2.10',
  'https://192.0.2.10',
  'http://api.nimbrel.example',
  'http://nimbrel.example',
  'https://nimbrel.example',
])

export const LEGACY_LOCAL_CLOUD_BASE_URLS: readonly string[] = Object.freeze([
  'http://127.0.0.1:3737',
  'http://localhost:3737',
  'http://[::1]:3737',
])

/** The hosts from which an update package may be downloaded. */
export const UPDATE_DOWNLOAD_HOSTS: readonly string[] = Object.freeze(['download.nimbrel.example'])
