/*
 * Tables for the outer records of a canvas file: which keys each may have, how a value is checked
 * and what the copy does with it. They are linked by name: the payload leads to its header and its
 * draft, the draft to the canvas document and to the old messages and sessions. Those names are
 * plain strings resolved during the walk, and the check of the `threads` field asks for
 * `ProjectAgentThreadV1` by name as well, so an entry and its mentions have to be renamed
 * together.
 */
import {
  bool,
  child,
  children,
  descriptor,
  EXECUTION,
  field,
  literal,
  num,
  openDescriptor,
  SENSITIVE,
  str,
  strings,
} from './fields.ts'

// The canvas file around its document, and the conversations that earlier versions kept in it.

/** Nothing shows the lists of the first generation any more, and nobody can say what they name. */
const firstGeneration = field('execution-list', { action: 'empty-array' })

/**
 * Each table lists the required keys, then the optional ones, then a field for each; a listed key
 * without a field is refused once a record holds it. The conversation tables are open, so an
 * undeclared key of an old message is left out of the copy instead of refusing the canvas. The
 * first-generation lists are still checked as lists before they are emptied, so a text in their
 * place is an error.
 */
export const WORKFLOW_RECORDS = {
  'workflow-payload/v1': descriptor(['version', 'workflow', 'draft'], [], {
    version: literal(1),
    workflow: child('WorkflowHeader'),
    draft: child('CanvasDraft'),
  }),
  WorkflowHeader: descriptor(['id', 'title', 'fileName'], ['updatedAt', 'createdAt'], {
    id: str(),
    title: str(),
    fileName: str(),
    updatedAt: num(),
    createdAt: num(),
  }),
  CanvasDraft: descriptor(
    ['nodes', 'edges'],
    [
      'groups',
      'projectRoot',
      'v2Canvas',
      'viewport',
      'agentChatMessages',
      'agentProjectSessions',
      'selectedNodeId',
      'selectedAgentId',
      'selectionMode',
      'recoveredFromLocalDraft',
    ],
    {
      nodes: firstGeneration,
      edges: firstGeneration,
      groups: firstGeneration,
      // The sender's folder.
      projectRoot: str({ nullable: true, action: 'null' }),
      v2Canvas: child('ProjectV2CanvasDraftV1', { nullable: true }),
      viewport: child('DraftViewport'),
      agentChatMessages: children('ProjectAgentMessageV1'),
      agentProjectSessions: child('ProjectAgentSessionsV1', { nullable: true }),
      selectedNodeId: str({ nullable: true }),
      selectedAgentId: str({ nullable: true }),
      selectionMode: str({ nullable: true }),
      recoveredFromLocalDraft: bool(EXECUTION),
    },
  ),
  ProjectAgentSessionsV1: openDescriptor(
    ['threads'],
    ['version', 'activeRoleId', 'assistantModeId', 'activeThreadId', 'threadOrder'],
    {
      threads: field('threads'),
      version: num(),
      activeRoleId: str(),
      assistantModeId: str(),
      activeThreadId: str({ nullable: true }),
      threadOrder: strings(),
    },
  ),
  ProjectAgentThreadV1: openDescriptor(
    ['roleId', 'messages'],
    ['updatedAt', 'createdAt', 'id', 'title', 'titleSource', 'participantRoleIds'],
    {
      roleId: str(),
      messages: children('ProjectAgentMessageV1'),
      updatedAt: num(),
      createdAt: num(),
      id: str(),
      title: str(),
      titleSource: str(),
      participantRoleIds: strings(),
    },
  ),
  ProjectAgentMessageV1: openDescriptor(
    ['id', 'speaker', 'body'],
    [
      'createdAt',
      'streaming',
      'quickActions',
      'handoffPackets',
      'threadRunId',
      'timelineKind',
      'streamFinalDigest',
      'runId',
      'memoryWriteRoleId',
    ],
    {
      id: str(),
      speaker: str(),
      body: str(),
      createdAt: num(),
      streaming: bool(EXECUTION),
      quickActions: field('execution-list', EXECUTION),
      handoffPackets: field('execution-list', EXECUTION),
      threadRunId: str(EXECUTION),
      timelineKind: str(EXECUTION),
      streamFinalDigest: str(EXECUTION),
      runId: str(EXECUTION),
      memoryWriteRoleId: str(SENSITIVE),
    },
  ),
} as const
