import { appendFile, mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { classifyAdminApproval, hashCommand } from '@orvik/shared/agent/core/ask-mode';
import { CONFIG_DIR, joinQuenlowManagedPath } from '@orvik/shared/config/paths';

export interface PrivilegedRequestInput {
  /** Id of the permission request. */
  requestId: string;
  sessionId: string;
  command: string;
  /** Why administrator rights are needed. */
  reason?: string | undefined;
  /** What the command may change. */
  impact?: string | undefined;
  approvalTtlSeconds?: number | undefined;
}

/** A command that waits for the user's approval; times in milliseconds since the epoch. */
export interface PrivilegedRequest extends PrivilegedRequestInput {
  /** SHA-256 of the command, hexadecimal. */
  commandHash: string;
  approvalTtlSeconds: number;
  createdAt: number;
  expiresAt: number;
  policyAllowed: boolean;
  policyReason?: string | undefined;
}

export type PrivilegedApprovalResult =
  { ok: true; request: Omit<PrivilegedRequest, 'policyAllowed' | 'policyReason'> } | { ok: false; reason: string };

const DEFAULT_APPROVAL_TTL_SECONDS = 120;
const POLICY_REFUSAL =
  'Privileged execution policy only allows brew cask install/upgrade and installer -pkg -target / commands';

/**
 * Makes an approval count only for the exact command that was shown, for a short time and for the few commands that may
 * run with administrator rights, and keeps an audit log. The agent runs the command itself.
 */
export class PrivilegedExecutionBroker {
  readonly #pending = new Map<string, PrivilegedRequest>();
  readonly #logger: { warn(message: string, ...args: unknown[]): void };

  constructor(logger: { warn(message: string, ...args: unknown[]): void }) {
    this.#logger = logger;
  }

  /** A command that the policy refuses is shown all the same; the refusal takes effect when it is answered. */
  createRequest(input: PrivilegedRequestInput): PrivilegedRequest {
    const { requestId, sessionId, command } = input;
    const approvalTtlSeconds = input.approvalTtlSeconds ?? DEFAULT_APPROVAL_TTL_SECONDS;
    const createdAt = Date.now();
    const policyAllowed = classifyAdminApproval(command) !== undefined;
    const request: PrivilegedRequest = {
      ...input,
      commandHash: hashCommand(command),
      approvalTtlSeconds,
      createdAt,
      expiresAt: createdAt + approvalTtlSeconds * 1000,
      policyAllowed,
      policyReason: policyAllowed ? undefined : POLICY_REFUSAL,
    };
    this.#pending.set(requestId, request);
    const { commandHash, policyReason, expiresAt } = request;
    this.auditEvent('privileged_request_created', {
      requestId,
      sessionId,
      commandHash,
      command,
      policyAllowed,
      policyReason,
      createdAt,
      expiresAt,
    });
    return request;
  }

  /** Takes the user's answer. A request is answered once, whatever comes of it. */
  resolveApproval(
    requestId: string,
    approved: boolean,
    { expectedCommandHash }: { expectedCommandHash?: string | undefined } = {},
  ): PrivilegedApprovalResult {
    const pending = this.#pending.get(requestId);
    if (!pending) return { ok: false, reason: 'No pending privileged request found' };
    this.#pending.delete(requestId);

    const { policyAllowed, policyReason, ...request } = pending;
    const { sessionId, commandHash, expiresAt } = request;
    if (expectedCommandHash !== undefined && expectedCommandHash !== commandHash) {
      const hashes = { expectedCommandHash, actualCommandHash: commandHash };
      this.auditEvent('privileged_request_hash_mismatch', { requestId, sessionId, ...hashes });
      return { ok: false, reason: 'Command hash mismatch for privileged approval request' };
    }
    if (!policyAllowed) {
      this.auditEvent('privileged_request_blocked_by_policy', { requestId, sessionId, commandHash, policyReason });
      return { ok: false, reason: policyReason ?? POLICY_REFUSAL };
    }
    const resolvedAt = Date.now();
    if (resolvedAt > expiresAt) {
      this.auditEvent('privileged_request_expired', { requestId, sessionId, commandHash, expiresAt });
      return { ok: false, reason: 'Privileged approval request expired' };
    }
    const event = approved ? 'privileged_request_approved' : 'privileged_request_denied';
    this.auditEvent(event, { requestId, sessionId, commandHash, resolvedAt });
    return { ok: true, request };
  }

  /** Appends a line to the audit log without waiting for it. */
  auditEvent(event: string, fields: Record<string, unknown>): void {
    void this.#append({ timestamp: new Date().toISOString(), event, ...fields });
  }

  async #append(record: Record<string, unknown>): Promise<void> {
    try {
      const path = joinQuenlowManagedPath(CONFIG_DIR, 'logs', 'privileged-actions.jsonl');
      await mkdir(dirname(path), { recursive: true });
      await appendFile(path, `${JSON.stringify(record)}\n`);
    } catch (error) {
      this.#logger.warn('[PrivilegedExecutionBroker] Failed to write audit log:', error);
    }
  }
}
