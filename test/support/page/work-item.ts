import { perAgent } from '../../../common/agent-kinds.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import type { ChangesReply, WorkItem } from '../../../common/records/work.ts'
import { sampleChange } from './sample-change.ts'

export function listReply(changes: WorkItem[], more: Partial<ChangesReply> = {}): ChangesReply {
  return {
    sessions: changes,
    repos: ['/code/acme-shop'],
    archived: {},
    dismissed: {},
    viewed: {},
    pending: [],
    hooks: perAgent(() => false),
    profileSuggested: false,
    ...more,
  }
}

/** Creates an idle Codex agent. */
export function codexSession(more: Partial<AgentSession> = {}): AgentSession {
  return { key: 'codex:1', kind: 'codex', name: 'Codex', sessionId: '1', state: 'idle', lastSeen: 0, ...more }
}

/** Creates an analyzed change without agents or comments. */
export function workItem(id: string, more: Partial<WorkItem> = {}): WorkItem {
  return {
    id,
    head: 'abc1234',
    repo: 'acme-shop',
    repoPath: '/code/acme-shop',
    path: `/code/${id}`,
    branch: `feature/${id}`,
    onMain: false,
    agent: null,
    changed: 1,
    ahead: 1,
    behind: 0,
    target: 'main',
    basePicked: false,
    pr: null,
    startedAt: 0,
    subject: `Change ${id}`,
    workKey: 'key',
    version: 1,
    summary: sampleChange().summary,
    agents: [],
    openComments: 0,
    openAsks: 0,
    newAnswers: 0,
    newAnswersResolved: false,
    ...more,
  }
}
