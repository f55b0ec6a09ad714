import type { MediaPresentation } from '#shared/canvas/presentation/media-presentations.ts'

export function testPresentation(nodeId: string, fields: Partial<MediaPresentation> = {}): MediaPresentation {
  const sourceIdentity = fields.sourceIdentity ?? 'first'
  return {
    frame: { x: 0, y: 0, width: 480, height: 270 },
    kind: 'video',
    missing: false,
    nodeId,
    posterUrl: '',
    resourceId: 'result',
    sessionKey: nodeId,
    sourceIdentity,
    sourceUrl: `file:///media/${sourceIdentity}.mp4`,
    title: nodeId,
    workflowId: 'canvas',
    zIndex: 0,
    ...fields,
  }
}
