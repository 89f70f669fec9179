import type { CredentialHealth } from '../../credentials/health.ts';

/** A session that works on a turn. */
export interface ActiveSessionInfo {
  sessionId: string;
  workspaceId: string;
  workspaceName: string;
  title?: string | undefined;
  /** Idle: a stop was requested, and the turn is ending. */
  status: 'processing' | 'idle';
  triggeredBy?: { automationName: string; timestamp: number } | undefined;
  /** Time of the last message. */
  createdAt?: number | undefined;
}

export interface ServerStatusReport {
  serverId: string;
  version: string;
  /** Seconds. */
  uptime: number;
  connectedClients: number;
  workspaces: {
    id: string;
    name: string;
    slug: string;
    /** Sessions that work on a turn. */
    activeSessions: number;
    automationCount: number;
    schedulerRunning: boolean;
  }[];
  /** Bytes. */
  memory: { heapUsed: number; heapTotal: number; rss: number };
}

export interface ServerHealthReport {
  status: 'ok' | 'unhealthy';
  checks: { name: string; status: 'pass' | 'fail'; message: string }[];
}

/** What operators and remote clients ask about a running server. */
export interface ServerRequests {
  'server:getStatus': () => ServerStatusReport;
  'server:getHealth': () => ServerHealthReport;
  'server:getActiveSessions': () => ActiveSessionInfo[];
  'credentials:healthCheck': () => CredentialHealth;
}
