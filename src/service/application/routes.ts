import { APP_ID, type Sessions } from '../accounts/sessions.ts'
import { json, type Route, type ServiceRequest } from '../http/route.ts'
import { ASSISTANT_ROLES } from './roles.ts'

function roleCapabilities() {
  const managedRoleIds = ASSISTANT_ROLES.map((role) => role.roleId)
  return json({ ok: true, appId: APP_ID, catalogState: 'configured', managedRoleIds, roles: ASSISTANT_ROLES })
}

/** There is nothing to download from this machine: whatever version asks is the newest. */
function appVersion({ query }: ServiceRequest) {
  const currentVersion = query.get('currentVersion')
  return json({
    ok: true,
    appId: APP_ID,
    channel: query.get('channel'),
    platform: query.get('platform'),
    currentVersion,
    latestVersion: currentVersion,
    updateAvailable: false,
  })
}

export function applicationRoutes({ sessions }: { readonly sessions: Sessions }): Route[] {
  return [
    { method: 'GET', path: '/client/role-capabilities', answer: sessions.signedIn(roleCapabilities) },
    { method: 'GET', path: '/client/app-version', answer: sessions.signedIn(appVersion) },
  ]
}
